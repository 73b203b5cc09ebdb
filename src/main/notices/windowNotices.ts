/** What the bell tells of the window itself, of each kind the last, until the application is closed. */

import type { NotificationAction } from '../../shared/schemas/notifications.ts'
import { errorKind, logDiagnosticsEvent } from '../log/log.ts'
import { savingProblem } from '../storage/diskProblems.ts'
import { DISMISS } from './noticeTexts.ts'
import { registerNotificationSource } from './notifications.ts'

/** What happened once, and the person may put away. */
type PastEvent = 'failed-download' | 'window-crashed'

export function noteFailedDownload(fileName: string, error: NodeJS.ErrnoException) {
  // The file may be named after a document: the log does without its name and place.
  const reason = error.code ?? errorKind(error)
  logDiagnosticsEvent('warn', 'app', `A download could not be saved: ${reason}`)
  const message = (savingProblem(error) ?? error).message
  tell('failed-download', `“${fileName}” wasn’t saved`, message, [DISMISS])
}

export function noteWindowCrash() {
  tell(
    'window-crashed',
    'The window closed by itself',
    'The browser that draws it stopped, so Brindlewick opened it again. All that you had saved is there. What you had typed since may be gone.',
    [DISMISS],
  )
}

/** The window does without its usual profile, until the next start. */
export function noteSecondProfile(port: number) {
  const message = `Another program uses port ${port}, which Brindlewick's window needs. Until you open Brindlewick again, web tabs don't know your sign-ins, and lists look as they did at first. Nothing is lost: close that program, or restart your computer, then open Brindlewick again.`
  console.warn(`[window] ${message}`)
  tell('second-profile', 'Your sign-ins in web tabs are set aside for now', message, [])
}

export function forgetWindowNotice(code: PastEvent) {
  registerNotificationSource(code, () => [])
}

function tell(
  code: PastEvent | 'second-profile',
  title: string,
  message: string,
  actions: NotificationAction[],
) {
  const createdAt = new Date().toISOString()
  const about = { title, message, libraryId: null, libraryName: null, guide: null, data: {} }
  registerNotificationSource(code, () => [
    {
      id: `${code}:${createdAt}`,
      kind: 'action',
      source: 'window',
      code,
      createdAt,
      actions,
      ...about,
    },
  ])
}
