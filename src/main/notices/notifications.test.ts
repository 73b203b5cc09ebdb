// Needs a process of its own: the feed has only its own sources.

import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { NotificationItem } from '../../shared/schemas/notifications.ts'
import { listNotifications, registerNotificationSource } from './notifications.ts'

test('the feed: actions first, newest first, and a broken source hides nobody', (t) => {
  const warn = t.mock.method(console, 'warn', () => {})
  // a1 is the newest of all but only good to know, so it has to come last.
  registerNotificationSource('a', () => [
    item('a1', 'info', '2026-03'),
    item('a2', 'action', '2025'),
  ])
  registerNotificationSource('broken', () => {
    throw new TypeError('a secret')
  })
  registerNotificationSource('b', () => [
    item('b1', 'action', '2026-01'),
    item('b2', 'action', '2025'),
  ])

  // a2 and b2 have the same time, so a, registered before b, goes first.
  assert.deepEqual(
    listNotifications().map(({ id }) => id),
    ['b1', 'a2', 'b2', 'a1'],
  )
  // Only the kind of error is logged; its message could hold something private.
  assert.deepEqual(warn.mock.calls[0].arguments, ['[notifications] broken failed: TypeError'])
})

/**
 * Fills in only what the sorting and this test read, hence the cast.
 */
function item(id: string, kind: NotificationItem['kind'], createdAt: string): NotificationItem {
  return { id, kind, createdAt } as NotificationItem
}
