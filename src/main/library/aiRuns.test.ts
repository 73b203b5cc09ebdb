/*
 * Exercises the log of AI runs, and the summary made from it, through their exported functions.
 * Tests that touch the log call openTestLibrary first, since those functions reach the database
 * through getDb; the one about token counts needs no database. Most runs come from `record`, which
 * fills in a pending rewrite of an unsaved block, so that a test names only the fields it is
 * about. The summary test inserts its rows itself, because it needs fixed ids and times.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AiRun } from '../../shared/ai/runs.ts'
import { getDb } from '../storage/database.ts'
import { openTestLibrary } from '../storage/testLibrary.ts'
import { getAiActivitySummary } from './aiActivity.ts'
import {
  chatUsage,
  clearAiRuns,
  finishAiRun,
  insertAiRun,
  linkAiRunToItem,
  listAiRuns,
  recordAiRun,
  resolveTokenCounts,
  resolveVersionAiMarker,
  setAiRunOutcome,
} from './aiRuns.ts'

const NO_COUNTS = {
  inputTokens: null,
  outputTokens: null,
  reasoningTokens: null,
  tokensEstimated: false,
}

/**
 * The cache counts are left out on purpose: a run read back has no such keys where the columns are
 * null, and deepEqual would notice extra ones.
 */
const COUNTS = { inputTokens: 100, outputTokens: 20, reasoningTokens: 5, tokensEstimated: false }

const pendingRun = {
  provider: 'openai',
  model: 'gpt',
  target: 'block',
  itemId: null,
  outcome: 'pending',
  errorMessage: null,
  durationMs: 0,
  ...NO_COUNTS,
} as const

const record = (fields: Partial<AiRun> = {}) => recordAiRun({ ...pendingRun, ...fields })

test('a count that the provider leaves out is estimated, but never the reasoning', () => {
  const sent = { system: 'x'.repeat(40), user: 'x' }
  // 12.5 is rounded to 13, and -1 counts as missing, so the output is estimated from the reply.
  // One estimated count is enough to flag the whole run.
  assert.deepEqual(resolveTokenCounts({ inputTokens: 12.5, outputTokens: -1 }, sent, 'reply'), {
    inputTokens: 13,
    outputTokens: 2,
    reasoningTokens: null,
    cacheReadTokens: null,
    cacheWriteTokens: null,
    tokensEstimated: true,
  })
  // A reported 0 is a real count and must not be replaced by an estimate.
  const reported = { inputTokens: 0, outputTokens: 7, reasoningTokens: 3, cachedInputTokens: 4 }
  assert.partialDeepStrictEqual(resolveTokenCounts(reported, sent, ''), {
    inputTokens: 0,
    reasoningTokens: 3,
    cacheReadTokens: 4,
    tokensEstimated: false,
  })
  // System and user text are estimated apart and added. The 11 fits four characters to a token,
  // rounded up: 10 for the 40 characters and 1 for the single one.
  assert.equal(resolveTokenCounts({}, sent, '').inputTokens, 11)
})

test('a late finish keeps the decision of the person and takes the counts', (t) => {
  openTestLibrary(t)
  const discarded = record()
  setAiRunOutcome(discarded.id, 'discarded')
  const failed = record()
  for (const { id } of [discarded, failed]) {
    finishAiRun(id, { ...COUNTS, failed: true, errorMessage: 'No answer', durationMs: 9 })
  }
  const runs = listAiRuns()
  // `discarded` was returned before the decision and still says pending, so the outcome is given
  // anew. Its error message stays null, because a failure is written only to a run that is still
  // pending.
  assert.deepEqual(runs, [
    { ...discarded, ...COUNTS, outcome: 'discarded', durationMs: 9 },
    { ...failed, ...COUNTS, outcome: 'failed', errorMessage: 'No answer', durationMs: 9 },
  ])
})

test('a finished rewrite still waits for a decision, a finished chat reply does not', (t) => {
  openTestLibrary(t)
  const rewrite = record()
  const reply = record({ target: 'chat', itemId: 'chat-1' })
  // With neither `failed` nor `answered`, the outcome is left as it was.
  finishAiRun(rewrite.id, { ...COUNTS, durationMs: 1 })
  finishAiRun(reply.id, { ...COUNTS, answered: true, durationMs: 1, cacheReadTokens: 8 })
  const [first, second] = listAiRuns()
  assert.equal(first?.outcome, 'pending')
  assert.deepEqual([second?.outcome, second?.cacheReadTokens], ['answered', 8])
})

test('only the first decision about a rewrite counts', (t) => {
  openTestLibrary(t)
  const { id } = record()
  const accepted = setAiRunOutcome(id, 'accepted')
  assert.equal(accepted.kind, 'ok')
  // The refused call gives the run as stored, so only `kind` differs from the first result.
  assert.deepEqual(setAiRunOutcome(id, 'discarded'), { ...accepted, kind: 'notPending' })
  // A chat reply is refused even while pending, since nobody accepts or discards it.
  assert.equal(setAiRunOutcome(record({ target: 'chat' }).id, 'accepted').kind, 'notPending')
  assert.deepEqual(setAiRunOutcome('nobody', 'accepted'), { kind: 'notFound' })
})

test('an accepted rewrite marks the save that it was made for, and no other', (t) => {
  openTestLibrary(t)
  const warn = t.mock.method(console, 'warn', () => {})
  const forNew = record({ outcome: 'accepted' })
  const marker = { runId: forNew.id, provider: 'openai', model: 'gpt' }
  assert.deepEqual(resolveVersionAiMarker(forNew.id, 'block', null), marker)
  // An unknown run gives no marker and no warning either; the warnings are for runs that exist but
  // don't fit.
  assert.equal(resolveVersionAiMarker('nobody', 'block', null), null)
  assert.equal(warn.mock.callCount(), 0)

  linkAiRunToItem(getDb(), forNew.id, 'A')
  // The second link changes nothing, because only a run without an item takes one. The checks
  // below rely on the run still belonging to A.
  linkAiRunToItem(getDb(), forNew.id, 'B')
  assert.deepEqual(resolveVersionAiMarker(forNew.id, 'block', 'A'), marker)

  const pending = record()
  assert.equal(resolveVersionAiMarker(forNew.id, 'block', 'B'), null)
  assert.equal(resolveVersionAiMarker(forNew.id, 'prompt', null), null)
  // The outcome is checked before the item, so this warning speaks of the pending run and not of a
  // mismatch.
  assert.equal(resolveVersionAiMarker(pending.id, 'block', 'A'), null)
  const without = '[Brindlewick API] Saved without the AI assist marker'
  assert.deepEqual(
    warn.mock.calls.map((call) => call.arguments[0]),
    [
      `${without} (run ${forNew.id}): the run was for block A, not block B.`,
      `${without} (run ${forNew.id}): the run was for block A, not prompt (new).`,
      `${without} (run ${pending.id}): the run is pending, not accepted.`,
    ],
  )
})

test('the usage of a chat is that of its cloud providers, the most used first', (t) => {
  openTestLibrary(t)
  const reply = { target: 'chat', itemId: 'chat-1', outcome: 'answered' } as const
  record({ ...reply, ...COUNTS })
  record({ ...reply, inputTokens: 40, tokensEstimated: true })
  // Without input tokens the whole row is skipped, so its 70 cached tokens don't show up in the
  // expected 0.
  record({ ...reply, cacheReadTokens: 70 })
  record({ ...reply, ...COUNTS, provider: 'xai', inputTokens: 900, cacheReadTokens: 30 })
  record({ ...reply, ...COUNTS, provider: 'local' })
  record({ ...reply, provider: 'google', outcome: 'failed' })
  record({ ...reply, ...COUNTS, itemId: 'chat-2' })
  // For openai, 100 + 40 = 140, and one estimated run marks the sum as estimated. The failed
  // google run has no counts, so that provider is missing altogether.
  assert.deepEqual(chatUsage('chat-1'), [
    { provider: 'xai', inputTokens: 900, estimated: false, cacheReadTokens: 30 },
    { provider: 'openai', inputTokens: 140, estimated: true, cacheReadTokens: 0 },
  ])
})

test('the activity summary counts runs by what they mean to the person', (t) => {
  openTestLibrary(t)
  const db = getDb()
  db.exec(`INSERT INTO blocks (id, type, name, content, created_at, updated_at, deleted_at) VALUES
    ('kept', 'Role', 'Tutor', '', '', '', NULL), ('gone', 'Role', 'Old', '', '', '', 'now')`)
  // `day` has to be a single digit, as it goes straight after a 0 in the date.
  const at = (day: number, fields: Partial<AiRun>) =>
    insertAiRun(db, {
      ...pendingRun,
      id: `run-${day}`,
      createdAt: `2026-01-0${day}T00:00:00.000Z`,
      ...fields,
    })
  at(1, { ...COUNTS, outcome: 'accepted', itemId: 'kept' })
  at(2, { ...COUNTS, outcome: 'accepted', itemId: 'gone', tokensEstimated: true })
  // Still pending, like the next two: the target alone makes them evaluated, answered and
  // noDecision.
  at(3, { target: 'grade', itemId: 'kept' })
  at(4, { target: 'chat', provider: 'local' })
  at(5, { provider: 'anthropic' })
  at(6, { provider: 'anthropic', outcome: 'failed' })

  const counted = { inputTokens: 100, outputTokens: 20, reasoningTokens: 5 }
  const none = { inputTokens: 0, outputTokens: 0, reasoningTokens: 0 }
  const summary = getAiActivitySummary()
  assert.deepEqual(summary.outcomes, {
    accepted: 2,
    discarded: 0,
    failed: 1,
    noDecision: 1,
    evaluated: 1,
    answered: 1,
  })
  assert.equal(summary.runs, 6)
  assert.deepEqual(
    summary.providers.map(({ provider, runs }) => [provider, runs]),
    [
      ['openai', 3],
      ['anthropic', 2],
      ['local', 1],
    ],
  )
  // The third run is the grade, whose null counts add nothing: it raises `runs` but no tokens.
  assert.deepEqual(summary.providers[0], {
    provider: 'openai',
    runs: 3,
    inputTokens: 200,
    outputTokens: 40,
    reasoningTokens: 10,
    reported: counted,
    estimated: counted,
    includesEstimates: true,
  })
  // Newest first; run-2 stays in the list without a name, as its block is deleted.
  assert.deepEqual(
    summary.recentAccepted.map(({ id, itemName }) => [id, itemName]),
    [
      ['run-2', null],
      ['run-1', 'Tutor'],
    ],
  )

  // The time is exactly that of run-6, which still counts. It failed, so no accepted run is left.
  const later = getAiActivitySummary('2026-01-06T00:00:00.000Z', 1)
  assert.deepEqual([later.runs, later.recentAccepted], [1, []])
  assert.deepEqual(later.providers[0]?.reported, none)
  assert.equal(getAiActivitySummary(null, 1).recentAccepted.length, 1)
  assert.equal(clearAiRuns(), 6)
  assert.equal(getAiActivitySummary().runs, 0)
})
