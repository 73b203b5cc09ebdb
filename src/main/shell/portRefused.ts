/** The end of a start that did not get the API's port: nothing works without it. */

import type { FileDialogs } from '../../platform/dialogs.ts'
import { diagnosePortProblem, portProblemMessage } from '../api/portProblem.ts'
import { saveDiagnosticsWithDialog, showSavedDiagnostics } from '../diagnostics/diagnosticsFile.ts'
import type { DiagnosticsSources } from '../diagnostics/sources.ts'
import { noteApiServer, noteStartupProblem } from '../diagnostics/startupRecord.ts'
import { closeDb } from '../storage/database.ts'
import { showStartProblem } from './startProblem.ts'

/**
 * Ends the process with code 1, so a caller's code after the await doesn't run. The box comes
 * before the exit, so the person can read the reason and save a file first.
 */
export async function endForPort(
  port: number,
  dialogs: FileDialogs,
  sources: DiagnosticsSources,
): Promise<never> {
  const problem = await diagnosePortProblem(port)
  const message = portProblemMessage(port, problem)
  console.error(`[Brindlewick] Port ${port} refused (${problem.kind}): ${message}`)
  // Both notes are made before the box opens, so they are already on record when a diagnostics
  // file is saved from it.
  noteApiServer(port, { kind: 'port-refused', problem: problem.kind })
  noteStartupProblem(message)
  await showCouldntStart(message, dialogs, sources)
  closeDb()
  process.exit(1)
}

async function showCouldntStart(
  message: string,
  dialogs: FileDialogs,
  sources: DiagnosticsSources,
) {
  try {
    const choice = await showStartProblem(message, ['Close', 'Save diagnostics file'])
    // Index 1 is the save button. Without a screen, or with the port set in the environment, the
    // answer is 0 and nothing is saved.
    if (choice !== 1) return
    const saved = await saveDiagnosticsWithDialog(dialogs, sources)
    if (saved) await showSavedDiagnostics()
  } catch (error) {
    // Swallowed, so that the caller still closes the database and exits.
    console.error('[Brindlewick] Could not save the diagnostics file:', error)
  }
}
