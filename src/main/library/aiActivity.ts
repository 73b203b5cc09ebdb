/** The summary of the log of AI runs that the Home screen shows. */
import type { DatabaseSync } from 'node:sqlite'
import type { AiProviderId } from '../../shared/ai/providers.ts'
import type {
  AiActivityOutcome,
  AiActivitySummary,
  AiProviderActivity,
  AiRunTarget,
  RecentAiRun,
  TokenTotals,
} from '../../shared/ai/runs.ts'
import { isEvaluationTarget } from '../../shared/ai/targets.ts'
import { getDb } from '../storage/database.ts'

const DEFAULT_RECENT_LIMIT = 5

/**
 * `since` is inclusive, and null takes the whole log; `recentLimit` bounds only the list of
 * accepted runs.
 */
export function getAiActivitySummary(
  since: string | null = null,
  recentLimit = DEFAULT_RECENT_LIMIT,
): AiActivitySummary {
  const db = getDb()
  const outcomes = countOutcomes(db, since)
  // The total is the sum of the outcomes, not a query of its own, so the two can't disagree.
  return {
    since,
    runs: Object.values(outcomes).reduce((sum, count) => sum + count, 0),
    outcomes,
    providers: sumProviders(db, since),
    recentAccepted: findRecentAccepted(db, since, recentLimit),
  }
}

/** The name that the item of a run has now. */
function itemName(db: DatabaseSync, target: AiRunTarget, itemId: string | null): string | null {
  if (itemId === null) return null
  // An evaluation may be of a block or a prompt, and its target doesn't say which, so both tables
  // are searched, blocks first.
  const inBlocks = target === 'block' || isEvaluationTarget(target)
  const inPrompts = target !== 'block'
  return (
    (inBlocks ? nameIn(db, 'blocks', itemId) : null) ??
    (inPrompts ? nameIn(db, 'prompts', itemId) : null)
  )
}

// An empty time is before every other.
const SINCE = "workspace_id = 'local' AND created_at >= COALESCE(?, '')"

/** A pending run says nothing to the person; what it stands for depends on its target. */
function countOutcomes(db: DatabaseSync, since: string | null): Record<AiActivityOutcome, number> {
  // The targets are spelled out in SQL: a new kind of evaluation has to be added here and in
  // findRecentAccepted, or its pending runs count as noDecision.
  const rows = db
    .prepare(
      `SELECT COUNT(*) AS runs, CASE
         WHEN outcome <> 'pending' THEN outcome
         WHEN target = 'chat' THEN 'answered'
         WHEN target IN ('grade', 'privacy') THEN 'evaluated'
         ELSE 'noDecision'
       END AS shown
       FROM ai_runs WHERE ${SINCE} GROUP BY shown`,
    )
    .all(since) as { shown: AiActivityOutcome; runs: number }[]
  // GROUP BY gives no row for an outcome without runs, so the zeros have to come from here.
  const counts = { accepted: 0, discarded: 0, failed: 0, noDecision: 0, evaluated: 0, answered: 0 }
  for (const { shown, runs } of rows) counts[shown] = runs
  return counts
}

type ProviderRow = TokenTotals & { provider: AiProviderId; isEstimate: number; runs: number }

function sumProviders(db: DatabaseSync, since: string | null): AiProviderActivity[] {
  const rows = db
    .prepare(
      `SELECT provider, tokens_estimated AS isEstimate, COUNT(*) AS runs,
         SUM(COALESCE(input_tokens, 0)) AS inputTokens,
         SUM(COALESCE(output_tokens, 0)) AS outputTokens,
         SUM(COALESCE(reasoning_tokens, 0)) AS reasoningTokens
       FROM ai_runs WHERE ${SINCE} GROUP BY provider, tokens_estimated ORDER BY provider`,
    )
    .all(since) as ProviderRow[]
  // A provider has up to two rows, one of reported and one of estimated counts. With 100 input
  // tokens in each, `inputTokens` is 200 and each half says 100. Providers with equally many runs
  // stay in order of name, since grouping and sorting both keep the order of the query.
  return [...Map.groupBy(rows, (row) => row.provider)]
    .map(([provider, halves]) => ({
      provider,
      runs: halves.reduce((sum, half) => sum + half.runs, 0),
      ...totals(halves),
      reported: totals(halves.filter((half) => half.isEstimate === 0)),
      estimated: totals(halves.filter((half) => half.isEstimate === 1)),
      includesEstimates: halves.some((half) => half.isEstimate === 1),
    }))
    .sort((a, b) => b.runs - a.runs)
}

/**
 * An empty list gives zeros, which is what a provider without estimated runs shows as `estimated`.
 */
function totals(parts: readonly TokenTotals[]): TokenTotals {
  const sum = (name: keyof TokenTotals) => parts.reduce((total, part) => total + part[name], 0)
  return {
    inputTokens: sum('inputTokens'),
    outputTokens: sum('outputTokens'),
    reasoningTokens: sum('reasoningTokens'),
  }
}

function findRecentAccepted(db: DatabaseSync, since: string | null, limit: number): RecentAiRun[] {
  // Runs with the same time go by rowid, the later insert first. The placeholder in SINCE comes
  // before that of LIMIT, so `since` is bound first.
  const runs = db
    .prepare(
      `SELECT id, created_at AS createdAt, provider, model, target, item_id AS itemId
       FROM ai_runs
       WHERE ${SINCE} AND outcome = 'accepted' AND target NOT IN ('chat', 'grade', 'privacy')
       ORDER BY created_at DESC, rowid DESC LIMIT ?`,
    )
    .all(since, limit) as Omit<RecentAiRun, 'itemName'>[]
  return runs.map((run) => ({ ...run, itemName: itemName(db, run.target, run.itemId) }))
}

function nameIn(db: DatabaseSync, table: 'blocks' | 'prompts', id: string): string | null {
  // A table name can't be bound as a parameter; the type of `table` limits it to these two.
  const row = db.prepare(`SELECT name FROM ${table} WHERE id = ? AND deleted_at IS NULL`).get(id)
  return row ? (row.name as string) : null
}
