/*
 * Checks the entries and rankings of Home's lists against one small library of three blocks and
 * three prompts. Results are compared as joined names, so each expected string fixes both the
 * selection and its order.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { defaultWidgetConfig, type WidgetConfig } from '../../../shared/home/widgets.ts'
import { testBlock, testPrompt } from '../../library/entries/testItems.ts'
import { favoriteEntries, recentEntries } from './listEntries.ts'
import { blockUsageRanking, versionRanking } from './rankings.ts'

/**
 * `day(2)` gives noon UTC on 2 March; the padding keeps the date valid ISO.
 */
const day = (day: number) => ({
  updatedAt: `2026-03-${String(day).padStart(2, '0')}T12:00:00.000Z`,
})
const uses = (...ids: string[]) => ({
  saveMode: 'dynamic' as const,
  blockRefs: ids.map((blockId) => ({ blockId, includeName: true, includeType: false })),
})

/**
 * Names mix upper and lower case, so an order that heeded case would fail the tests.
 */
const blocks = [
  testBlock('Alpha', { favorite: true, rating: 3, ...day(2) }),
  testBlock('beta', { favorite: true, ...day(4) }),
  testBlock('Gamma', { ...day(6) }),
]
const prompts = [
  testPrompt('Delta', { favorite: true, rating: 5, ...day(1), ...uses('beta', 'beta', 'Gamma') }),
  testPrompt('epsilon', { favorite: true, rating: 5, format: 'markdown', ...day(5) }),
  testPrompt('Set', { format: 'set', ...day(3), saveMode: 'dynamic' }),
]
const items = { blocks, prompts, folders: [] }
const names = (entries: readonly { name: string }[]) => entries.map(({ name }) => name).join(' ')
const config = (fields: Partial<WidgetConfig> = {}) => ({
  ...defaultWidgetConfig('favorites'),
  ...fields,
})

// Gamma and Set are missing from all results because they aren't favorites. With a limit of 3,
// unrated beta is the one to drop out.
for (const [what, fields, expected] of [
  ['by default from Z to A', {}, 'epsilon Delta beta Alpha'],
  [
    'the best first, equal ones from A to Z',
    { sortKey: 'rating', limit: 3 },
    'Delta epsilon Alpha',
  ],
  ['unrated first', { sortKey: 'rating', sortDir: 'asc' }, 'beta Alpha Delta epsilon'],
  [
    'of some kinds',
    { kindFilter: { block: false, dynamicPrompt: false, staticPrompt: true } },
    'epsilon',
  ],
] as const) {
  test(`favorites: ${what}`, () => {
    assert.equal(names(favoriteEntries(items, config(fields))), expected)
  })
}

test('recent items: the latest win the places, and those too old have none', () => {
  // Four days earlier is noon on the 2nd, exactly Alpha's time, which still counts; Delta, from
  // the 1st, is too old.
  const now = Date.parse('2026-03-06T12:00:00.000Z')
  const recent = (days: number, fields: Partial<WidgetConfig>) =>
    names(recentEntries(items, config({ sortDir: 'asc', ...fields }), days, now))
  // Gamma, epsilon and beta, of the 6th, 5th and 4th, win the places and are then sorted by name.
  assert.equal(recent(30, { limit: 3 }), 'beta epsilon Gamma')
  // To the millisecond.
  assert.equal(recent(4, { limit: 10, sortKey: 'updatedAt' }), 'Alpha Set beta epsilon Gamma')
  const onlySets = { block: false, dynamicPrompt: true, staticPrompt: false, markdown: false }
  assert.equal(recent(4, { kindFilter: onlySets }), 'Set')
})

test('rankings: equal ones read from A to Z in both directions', () => {
  const both = (rank: (sortDir: 'asc' | 'desc') => ReturnType<typeof blockUsageRanking>) =>
    (['desc', 'asc'] as const).map((direction) =>
      rank(direction)
        .map(({ entry, count }) => `${entry.name} ${count}`)
        .join(', '),
    )
  // Delta refers to beta twice but adds only 1 to it, and unused Alpha is listed with 0.
  assert.deepEqual(
    both((sortDir) => blockUsageRanking(items, { sortDir, limit: 10 })),
    ['beta 1, Gamma 1, Alpha 0', 'Alpha 0, beta 1, Gamma 1'],
  )
  // Keyed by id, which for these test items equals the name.
  const counts = {
    blocks: new Map([['Gamma', 3]]),
    prompts: new Map(Object.entries({ Delta: 3, Set: 9 })),
  }
  const kinds = { block: true, dynamicPrompt: true, staticPrompt: false, markdown: false }
  // Items without a count rank as 0. Ascending, Delta and Gamma tie at 3 for the last place, and
  // Delta gets it by name.
  assert.deepEqual(
    both((sortDir) => versionRanking(items, counts, kinds, { sortDir, limit: 3 })),
    ['Set 9, Delta 3, Gamma 3', 'Alpha 0, beta 0, Delta 3'],
  )
})
