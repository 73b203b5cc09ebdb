/**
 * The bell's feed. Each part of the back end that has something to say registers a
 * source, which works its items out afresh whenever the feed is read.
 */

import { compareCodeUnits } from '../../shared/compareCodeUnits.ts'
import type { NotificationItem } from '../../shared/schemas/notifications.ts'
import { errorKind } from '../log/log.ts'

type NotificationSource = () => NotificationItem[]

/** In the order of registration, which also decides between items of the same time. */
const sources = new Map<string, NotificationSource>()

export function registerNotificationSource(name: string, source: NotificationSource) {
  sources.set(name, source)
}

/** What the person should act on first, then what is only good to know; newest first. */
export function listNotifications(): NotificationItem[] {
  const items = [...sources].flatMap(([name, source]) => itemsOf(name, source))
  return items.sort((a, b) => rank(a) - rank(b) || compareCodeUnits(b.createdAt, a.createdAt))
}

/** One broken source must not hide what the others have to say. */
function itemsOf(name: string, source: NotificationSource): NotificationItem[] {
  try {
    return source()
  } catch (error) {
    console.warn(`[notifications] ${name} failed: ${errorKind(error)}`)
    return []
  }
}

const rank = ({ kind }: NotificationItem) => (kind === 'action' ? 0 : 1)
