import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AiActivitySummary, RecentAiRun } from '../../../shared/ai/runs.ts'
import { activitySince } from './activityPeriod.ts'
import { activityFigures, missingItemLabel } from './activityTexts.ts'

test('a month begins at midnight where the person is', () => {
  const late = new Date(2026, 2, 31, 23, 30)
  assert.equal(activitySince('month', late), new Date(2026, 2, 1).toISOString())
})

for (const [accepted, discarded, expected] of [
  [1, 7, '13%'],
  [2, 1, '67%'],
  [0, 0, undefined],
] as const) {
  test(`${accepted} accepted and ${discarded} discarded: ${expected ?? 'no'} acceptance rate`, () => {
    const outcomes = { accepted, discarded, failed: 9, noDecision: 1, evaluated: 3, answered: 0 }
    const summary: AiActivitySummary = {
      since: null,
      runs: 21,
      outcomes,
      providers: [],
      recentAccepted: [],
    }
    const figures = new Map(activityFigures(summary).map(({ label, value }) => [label, value]))
    assert.equal(figures.get('Acceptance rate'), expected)
    assert.ok(!figures.has('Chat replies'))
  })
}

for (const [target, itemId, itemName, expected] of [
  ['block', 'a', 'Role', 'Role'],
  ['block', 'a', null, 'Deleted block'],
  ['embeddedBlock', 'a', null, 'Deleted prompt'],
  ['markdownDoc', null, null, 'Unsaved document'],
] as const) {
  test(`an improved item that can't be opened: ${expected}`, () => {
    const run = { target, itemId, itemName } as RecentAiRun
    assert.equal(missingItemLabel(run), expected)
  })
}
