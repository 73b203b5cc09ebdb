/*
 * Checks the wording of times against a fixed moment. The expected relative texts come from a
 * formatter with the same settings as the code's, so they hold in whatever language the tests run.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { whenLabel } from './dates.ts'

const now = new Date('2026-12-30T12:00:00Z')
const MINUTE = 60
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR
const relative = new Intl.RelativeTimeFormat(undefined, { numeric: 'auto' })

for (const [what, seconds, expected] of [
  ['under a minute', -59, 'just now'],
  ['half minutes go up', -90, relative.format(-1, 'minute')],
  ['an hour starts at its full 60 minutes', -59 * MINUTE - 40, relative.format(-60, 'minute')],
  ['a day starts at its full 24 hours', -23 * HOUR - 50 * MINUTE, relative.format(-24, 'hour')],
  ['days', -30 * HOUR, relative.format(-1, 'day')],
  ['ahead', 10 * MINUTE, relative.format(10, 'minute')],
] as const) {
  test(`whenLabel: ${what}`, () => {
    // Offsets are in seconds: -3580 is short of an hour, so it is told in minutes, and -59.67
    // rounds to -60.
    const time = new Date(now.getTime() + seconds * 1000).toISOString()
    assert.equal(whenLabel(time, now), expected)
  })
}

test('whenLabel: a date from a week on, nothing for no time', () => {
  // Eight days back is past the week of relative wording, and 22 December lies in 2026 in every
  // time zone.
  assert.match(whenLabel(new Date(now.getTime() - 8 * DAY * 1000).toISOString(), now), /2026/)
  assert.equal(whenLabel('', now), '')
})
