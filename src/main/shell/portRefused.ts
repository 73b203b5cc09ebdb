/** The end of a start that did not get the API's port: nothing works without it. */

import type { FileDialogs } from '../../platform/dialogs.ts'
import { showErrorBox } from '../../platform/errorBox.ts'
import { hasScreen } from '../../platform/screen.ts'
import { diagnosePortProblem, portProblemMessage } from '../api/portProblem.ts'
import { saveDiagnosticsWithDialog, showSavedDiagnostics } from '../diagnostics/diagnosticsFile.ts'
import type { DiagnosticsSources } from '../diagnostics/sources.ts'
import { noteApiServer, noteStartupProblem } from '../diagnostics/startupRecord.ts'
import { closeDb } from '../storage/database.ts'
import { API_PORT_ENV } from './apiPort.ts'

const COULDNT_START = "Brindlewick couldn't start"

export async function endForPort(
  port: number,
  dialogs: FileDialogs,
  sources: DiagnosticsSources,
): Promise<never> {
  const problem = await diagnosePortProblem(port)
  const message = portProblemMessage(port, problem)
  console.error(`[Brindlewick] Port ${port} refused (${problem.kind}): ${message}`)
  noteApiServer(port, { kind: 'port-refused', problem: problem.kind })
  noteStartupProblem(message)
  // Whoever chose the port reads the terminal.
  if (!process.env[API_PORT_ENV] && hasScreen()) await showCouldntStart(message, dialogs, sources)
  closeDb()
  process.exit(1)
}

async function showCouldntStart(
  message: string,
  dialogs: FileDialogs,
  sources: DiagnosticsSources,
) {
  try {
    const choice = await showErrorBox({
      title: COULDNT_START,
      message: COULDNT_START,
      detail: message,
      buttons: ['Close', 'Save diagnostics file'],
    })
    if (choice !== 1) return
    const saved = await saveDiagnosticsWithDialog(dialogs, sources)
    if (saved) await showSavedDiagnostics()
  } catch (error) {
    console.error('[Brindlewick] Could not save the diagnostics file:', error)
  }
}
