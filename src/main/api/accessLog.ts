/**
 * Who came from outside and how often: one line when an app is first seen, then one
 * summary at most every five minutes, never a line per request.
 */

import { cutText } from '../../shared/cutText.ts'
import { logDiagnosticsEvent } from '../log/log.ts'

const SUMMARY_EVERY_MS = 300_000

type Counts = { allowed: number; refused: number }

const seen = new Set<string>()
const counts = new Map<string, Counts>()
let authFailures = 0
let timer: NodeJS.Timeout | null = null

export function noteAccess(
  kind: 'extension' | 'mcp',
  name: string | undefined,
  outcome: keyof Counts,
) {
  const label = accessLabel(kind, name)
  if (!seen.has(label)) {
    seen.add(label)
    logDiagnosticsEvent('info', 'api', `${label} connected`)
  }
  const count = counts.get(label) ?? { allowed: 0, refused: 0 }
  count[outcome] += 1
  counts.set(label, count)
  armSummary()
}

export function noteAuthFailure() {
  authFailures += 1
  armSummary()
}

/** Writes what was counted since the last summary; at quit, before any service stops. */
export function flushAccessSummary() {
  if (timer) clearTimeout(timer)
  timer = null
  if (counts.size === 0 && authFailures === 0) return
  const refused = authFailures > 0 || [...counts.values()].some((count) => count.refused > 0)
  const line = accessSummaryLine(counts, authFailures)
  counts.clear()
  authFailures = 0
  logDiagnosticsEvent(refused ? 'warn' : 'info', 'api', line)
}

export function accessLabel(kind: 'extension' | 'mcp', name: string | undefined): string {
  if (kind === 'extension') return 'Chrome extension'
  const cleaned = cleanAppName(name ?? '')
  return cleaned === '' ? 'AI app (no name given)' : `AI app "${cleaned}"`
}

/** The name that an app gave of itself, without what could garble a line of the log. */
function cleanAppName(name: string): string {
  return cutText(name.replace(/[^\p{L}\p{N} ._-]/gu, '').trim(), 40)
}

function accessSummaryLine(apps: ReadonlyMap<string, Counts>, failures: number): string {
  const parts = [...apps].map(
    ([label, { allowed, refused }]) => `${label}: ${allowed} allowed, ${refused} refused`,
  )
  if (failures > 0) parts.push(`${failures} requests with a missing or wrong key`)
  return `Connected apps, last few minutes: ${parts.join('; ')}`
}

function armSummary() {
  timer ??= setTimeout(flushAccessSummary, SUMMARY_EVERY_MS).unref()
}
