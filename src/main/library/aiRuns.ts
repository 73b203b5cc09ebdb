/**
 * The log of AI runs: every request to a model, what it cost and what came of it.
 * It belongs to the personal library and never leaves this computer by sync.
 *
 * A run begins as "pending" and changes its outcome at most once. A rewrite that
 * nobody decided on, and every evaluation, stays pending for good.
 */
import { randomUUID } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import { estimateTokens } from '../../shared/ai/limits.ts'
import type { AiProviderId } from '../../shared/ai/providers.ts'
import {
  type AiRun,
  type AiRunTarget,
  aiRunFitsSave,
  type ChatProviderUsage,
  type TokenCounts,
} from '../../shared/ai/runs.ts'
import type { AiMarker, EntityType } from '../../shared/items.ts'
import { getDb } from '../storage/database.ts'

/** What a provider says that a request used; any of it may be missing. */
export type ReportedUsage = {
  inputTokens?: number
  outputTokens?: number
  reasoningTokens?: number
  cachedInputTokens?: number
  cacheWriteTokens?: number
}

/** Of a request that used nothing, or nobody knows what. */
export const NO_COUNTS: TokenCounts = {
  inputTokens: null,
  outputTokens: null,
  reasoningTokens: null,
  tokensEstimated: false,
}

type FinishedRun = TokenCounts & {
  failed?: boolean
  answered?: boolean
  errorMessage?: string | null
  durationMs: number
}

type OutcomeResult = { kind: 'ok' | 'notPending'; run: AiRun } | { kind: 'notFound' }

export function resolveTokenCounts(
  usage: ReportedUsage,
  sent: { system: string; user: string },
  replyText: string,
): TokenCounts {
  const input = countOrNull(usage.inputTokens)
  const output = countOrNull(usage.outputTokens)
  return {
    inputTokens: input ?? estimateTokens(sent.system) + estimateTokens(sent.user),
    outputTokens: output ?? estimateTokens(replyText),
    reasoningTokens: countOrNull(usage.reasoningTokens),
    cacheReadTokens: countOrNull(usage.cachedInputTokens),
    cacheWriteTokens: countOrNull(usage.cacheWriteTokens),
    tokensEstimated: input === null || output === null,
  }
}

/** For an answer that took several requests. */
export function addCounts(a: TokenCounts | null, b: TokenCounts | null): TokenCounts | null {
  if (!a || !b) return a ?? b
  const sum = (field: Exclude<keyof TokenCounts, 'tokensEstimated'>) => {
    const counts = [a[field], b[field]].filter((count) => typeof count === 'number')
    return counts.length > 0 ? counts.reduce((total, count) => total + count, 0) : null
  }
  return {
    inputTokens: sum('inputTokens'),
    outputTokens: sum('outputTokens'),
    reasoningTokens: sum('reasoningTokens'),
    cacheReadTokens: sum('cacheReadTokens'),
    cacheWriteTokens: sum('cacheWriteTokens'),
    tokensEstimated: a.tokensEstimated || b.tokensEstimated,
  }
}

export function recordAiRun(run: Omit<AiRun, 'id' | 'createdAt'>): AiRun {
  return insertAiRun(getDb(), {
    ...run,
    id: randomUUID(),
    createdAt: new Date().toISOString(),
  })
}

export function insertAiRun(db: DatabaseSync, run: AiRun): AiRun {
  const row = db
    .prepare(
      `INSERT INTO ai_runs (
         id, workspace_id, created_at, provider, model, target, item_id, outcome, error_message,
         input_tokens, output_tokens, reasoning_tokens, tokens_estimated, duration_ms,
         cache_read_tokens, cache_write_tokens
       ) VALUES (?, 'local', ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) RETURNING *`,
    )
    .get(
      run.id,
      run.createdAt,
      run.provider,
      run.model,
      run.target,
      run.itemId,
      run.outcome,
      run.errorMessage,
      run.inputTokens,
      run.outputTokens,
      run.reasoningTokens,
      Number(run.tokensEstimated),
      run.durationMs,
      run.cacheReadTokens ?? null,
      run.cacheWriteTokens ?? null,
    )
  return rowToRun(row as AiRunRow)
}

/**
 * Completes a run. What the person decided meanwhile stays; the counts are always taken. Where it can't be
 * written, the answer goes on without it: that was waited and paid for.
 */
export function finishAiRun(id: string, run: FinishedRun) {
  try {
    writeEnd(id, run)
  } catch (error) {
    console.error(error)
  }
}

function writeEnd(id: string, run: FinishedRun) {
  getDb()
    .prepare(
      `UPDATE ai_runs SET
         outcome = CASE
           WHEN outcome <> 'pending' THEN outcome
           WHEN :failed THEN 'failed'
           WHEN :answered THEN 'answered'
           ELSE outcome
         END,
         error_message = CASE
           WHEN outcome = 'pending' AND :failed THEN :errorMessage
           ELSE error_message
         END,
         input_tokens = :inputTokens,
         output_tokens = :outputTokens,
         reasoning_tokens = :reasoningTokens,
         tokens_estimated = :tokensEstimated,
         duration_ms = :durationMs,
         cache_read_tokens = :cacheReadTokens,
         cache_write_tokens = :cacheWriteTokens
       WHERE id = :id AND workspace_id = 'local'`,
    )
    .run({
      id,
      failed: Number(run.failed ?? false),
      answered: Number(run.answered ?? false),
      errorMessage: run.errorMessage ?? null,
      inputTokens: run.inputTokens,
      outputTokens: run.outputTokens,
      reasoningTokens: run.reasoningTokens,
      tokensEstimated: Number(run.tokensEstimated),
      durationMs: run.durationMs,
      cacheReadTokens: run.cacheReadTokens ?? null,
      cacheWriteTokens: run.cacheWriteTokens ?? null,
    })
}

/** Records what the person did with a rewrite; only the first decision counts. */
export function setAiRunOutcome(id: string, outcome: 'accepted' | 'discarded'): OutcomeResult {
  const { changes } = getDb()
    .prepare(
      `UPDATE ai_runs SET outcome = ?
       WHERE id = ? AND workspace_id = 'local' AND outcome = 'pending' AND target <> 'chat'`,
    )
    .run(outcome, id)
  const run = findRun(id)
  return run ? { kind: changes > 0 ? 'ok' : 'notPending', run } : { kind: 'notFound' }
}

/**
 * What a saved version remembers of the accepted rewrite behind it. A run that
 * doesn't belong to the save is left out with a warning: the save itself goes on.
 */
export function resolveVersionAiMarker(
  runId: string,
  owner: EntityType,
  itemId: string | null,
): AiMarker | null {
  const run = findRun(runId)
  if (!run) return null
  const reason = reasonAgainstMarker(run, owner, itemId)
  if (reason) {
    console.warn(`[Brindlewick API] Saved without the AI assist marker (run ${runId}): ${reason}.`)
    return null
  }
  return { runId, provider: run.provider, model: run.model }
}

/** Gives the run of an item that was unsaved at the time its item, once. */
export function linkAiRunToItem(db: DatabaseSync, runId: string, itemId: string) {
  db.prepare(
    `UPDATE ai_runs SET item_id = ?
     WHERE id = ? AND workspace_id = 'local' AND item_id IS NULL`,
  ).run(itemId, runId)
}

/** Oldest first. */
export function listAiRuns(db: DatabaseSync = getDb()): AiRun[] {
  const rows = db
    .prepare("SELECT * FROM ai_runs WHERE workspace_id = 'local' ORDER BY created_at, rowid")
    .all()
  return rows.map((row) => rowToRun(row as AiRunRow))
}

export function clearAiRuns(): number {
  const { changes } = getDb().prepare("DELETE FROM ai_runs WHERE workspace_id = 'local'").run()
  return Number(changes)
}

/** What a chat has used of each cloud provider, the most used first. */
export function chatUsage(chatId: string): ChatProviderUsage[] {
  const rows = getDb()
    .prepare(
      `SELECT provider, SUM(input_tokens) AS inputTokens, MAX(tokens_estimated) AS estimated,
         TOTAL(cache_read_tokens) AS cacheReadTokens
       FROM ai_runs
       WHERE workspace_id = 'local' AND target = 'chat' AND item_id = ? AND provider <> 'local'
         AND input_tokens IS NOT NULL
       GROUP BY provider HAVING SUM(input_tokens) > 0
       ORDER BY inputTokens DESC, provider`,
    )
    .all(chatId) as ChatUsageRow[]
  return rows.map((row) => ({ ...row, estimated: row.estimated === 1 }))
}

type ChatUsageRow = Omit<ChatProviderUsage, 'estimated'> & { estimated: number }

type AiRunRow = {
  id: string
  created_at: string
  provider: AiProviderId
  model: string
  target: AiRunTarget
  item_id: string | null
  outcome: AiRun['outcome']
  error_message: string | null
  input_tokens: number | null
  output_tokens: number | null
  reasoning_tokens: number | null
  tokens_estimated: number
  duration_ms: number
  cache_read_tokens: number | null
  cache_write_tokens: number | null
}

function rowToRun(row: AiRunRow): AiRun {
  return {
    id: row.id,
    createdAt: row.created_at,
    provider: row.provider,
    model: row.model,
    target: row.target,
    itemId: row.item_id,
    outcome: row.outcome,
    errorMessage: row.error_message,
    inputTokens: row.input_tokens,
    outputTokens: row.output_tokens,
    reasoningTokens: row.reasoning_tokens,
    tokensEstimated: row.tokens_estimated === 1,
    durationMs: row.duration_ms,
    ...(row.cache_read_tokens !== null && { cacheReadTokens: row.cache_read_tokens }),
    ...(row.cache_write_tokens !== null && { cacheWriteTokens: row.cache_write_tokens }),
  }
}

function findRun(id: string): AiRun | null {
  const row = getDb()
    .prepare("SELECT * FROM ai_runs WHERE id = ? AND workspace_id = 'local'")
    .get(id)
  return row ? rowToRun(row as AiRunRow) : null
}

function reasonAgainstMarker(run: AiRun, owner: EntityType, itemId: string | null): string | null {
  if (run.outcome !== 'accepted') return `the run is ${run.outcome}, not accepted`
  if (aiRunFitsSave(run, owner, itemId)) return null
  const meant = `${run.target} ${run.itemId ?? '(unsaved)'}`
  return `the run was for ${meant}, not ${owner} ${itemId ?? '(new)'}`
}

function countOrNull(value: unknown): number | null {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0
    ? Math.round(value)
    : null
}
