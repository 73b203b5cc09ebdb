import { hasScreen } from '../../platform/screen.ts'
import { showErrorBox } from '../../platform/window/errorBox.ts'
import { API_PORT_ENV } from '../../shared/apiAddress.ts'

const COULDNT_START = "Brindlewick couldn't start"

/** Says why in a window of its own, and answers the index of the button that was chosen there. */
export async function showStartProblem(detail: string, buttons: readonly string[]) {
  // Whoever chose the port reads the terminal.
  if (process.env[API_PORT_ENV] || !hasScreen()) return 0
  return showErrorBox({ title: COULDNT_START, message: COULDNT_START, detail, buttons })
}
