/** The pages that the person opened in web tabs; for the window alone. */
import { WebHistoryQuerySchema } from '../../../shared/schemas/webHistory.ts'
import { deleteAllWebHistory, deleteWebHistoryEntry } from '../../web/webHistory.ts'
import { answerRead } from '../answerRead.ts'
import { HttpError } from '../errors.ts'
import { notFound } from '../requestHelpers.ts'
import { firstProblem, route } from '../route.ts'

export const webHistoryRoutes = [
  route('GET', '/web-history', {}, ({ query, response }) => {
    const parsed = WebHistoryQuerySchema.safeParse(query)
    if (parsed.error) throw new HttpError(400, firstProblem(parsed.error, '(query)'))
    const { before, ...rest } = parsed.data
    // Times are compared as they are stored: in UTC.
    const earlier = before && { before: new Date(before).toISOString() }
    return answerRead(response, 'webHistory', { ...rest, ...earlier })
  }),
  route('DELETE', '/web-history/:id', { status: 204 }, ({ id }) => {
    if (!deleteWebHistoryEntry(id)) notFound('History entry not found')
  }),
  route('DELETE', '/web-history', {}, () => ({ deleted: deleteAllWebHistory() })),
]
