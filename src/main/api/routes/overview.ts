import { dismissNotice, markWhatsNewSeen } from '../../notices/appNotices.ts'
import { listNotifications } from '../../notices/notifications.ts'
import { getAuthorDirectory, getRaters } from '../../sync/answers/authors.ts'
import { getLibrariesOverview } from '../../sync/answers/overview.ts'
import { isEntityType, notFound } from '../requestHelpers.ts'
import { route } from '../route.ts'

export const overviewRoutes = [
  route('GET', '/libraries-overview', {}, () => getLibrariesOverview()),
  route('GET', '/authors', {}, () => getAuthorDirectory()),
  route('GET', '/raters/:entityType/:id', {}, ({ id, params: { entityType } }) => {
    const raters = isEntityType(entityType) ? getRaters(entityType, id) : null
    return raters ?? notFound('Not found')
  }),

  route('GET', '/notifications', {}, () => ({ items: listNotifications() })),
  route('POST', '/notices/whats-new/seen', { status: 204 }, () => markWhatsNewSeen()),
  route('POST', '/notices/:notice/dismiss', { status: 204 }, ({ params }) => {
    if (!dismissNotice(params.notice)) notFound('Not found')
  }),
]
