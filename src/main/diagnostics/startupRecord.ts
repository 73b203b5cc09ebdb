/** How far the start-up came, for the diagnostics report. */

import { PORT_PROBLEM_TEXT, type PortProblem } from '../api/portProblem.ts'

/**
 * Keeps one record for the whole process of how the local API and the start-up are doing. The note
 * functions overwrite it as things change, and the report reads a copy and words the state with
 * apiStateText.
 */
type ApiServerState =
  | { kind: 'not-started' | 'starting' | 'listening' | 'startup-error' }
  | { kind: 'port-refused'; problem: PortProblem['kind'] }

export interface StartupRecord {
  port: number
  state: ApiServerState
  problem: string | null
}

/**
 * Port 0 stands until noteApiServer is first called.
 */
const record: StartupRecord = { port: 0, state: { kind: 'not-started' }, problem: null }

export function noteApiServer(port: number, state: ApiServerState) {
  // Leaves problem as it is; only noteStartupProblem changes that.
  Object.assign(record, { port, state })
}

/** Null: another try has gone well. */
export function noteStartupProblem(problem: string | null) {
  record.problem = problem
}

export function startupRecord(): StartupRecord {
  // A copy, so a caller that sets a field doesn't change the record.
  return { ...record }
}

export function apiStateText(port: number, state: ApiServerState): string {
  switch (state.kind) {
    case 'not-started':
      return `not started (port ${port})`
    case 'starting':
      return `starting on port ${port}`
    case 'listening':
      return `running on port ${port}`
    case 'port-refused':
      return `couldn't open port ${port} (${PORT_PROBLEM_TEXT[state.problem]})`
    case 'startup-error':
      return `on port ${port}, answering only with the startup problem`
  }
}
