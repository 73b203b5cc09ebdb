import assert from 'node:assert/strict'
import { test } from 'node:test'
import { groupByDay } from './groupByDay.ts'

test('visits are grouped by the days of the person’s own calendar', () => {
  // Local times, each as it is stored.
  const visit = (time: string) => ({
    id: time,
    url: '',
    title: '',
    visitedAt: new Date(`2026-03-${time}`).toISOString(),
  })
  const now = new Date('2026-03-10T00:30')
  const visits = ['10T00:10', '09T23:50', '09T00:00', '07T12:00'].map(visit)
  const days = groupByDay(visits, now, 'en-US')
  assert.deepEqual(
    days.map(({ label, entries }) => [label, entries.length]),
    [
      ['Today', 1],
      ['Yesterday', 2],
      ['Saturday, March 7, 2026', 1],
    ],
  )
})
