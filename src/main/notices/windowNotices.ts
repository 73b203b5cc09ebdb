/** What the bell tells of the window itself, until the application is closed. */

import { randomUUID } from 'node:crypto'
import type { NotificationAction, NotificationItem } from '../../shared/schemas/notifications.ts'
import { errorKind, logDiagnosticsEvent } from '../log/log.ts'
import { savingProblem } from '../storage/diskProblems.ts'
import { DISMISS } from './noticeTexts.ts'
import { registerNotificationSource } from './notifications.ts'

/** By their titles: what happens again is told once, but each file that is missing has its own. */
const told = new Map<string, NotificationItem>()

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
    'The browser that draws it stopped, so Brindlewick opened it again. All that you had saved is there. If you were writing a text, choose “Bring it back” at the top of the window: only its last seconds may be missing.',
    [DISMISS],
  )
}

/** The window does without its usual profile, until the next start. */
export function noteSecondProfile(port: number) {
  const message = `Another program uses port ${port}, which Brindlewick's window needs. Until you open Brindlewick again, web tabs don't know your sign-ins, and lists look as they did at first. Nothing is lost: close that program, or restart your computer, then open Brindlewick again.`
  console.warn(`[window] ${message}`)
  tell('second-profile', 'Your sign-ins in web tabs are set aside for now', message, [])
}

export function forgetWindowNotice(id: string) {
  for (const [title, notice] of told) if (notice.id === id) told.delete(title)
}

function tell(code: string, title: string, message: string, actions: NotificationAction[]) {
  told.set(title, {
    id: `${code}:${randomUUID()}`,
    kind: 'action',
    source: 'window',
    code,
    title,
    message,
    createdAt: new Date().toISOString(),
    actions,
    libraryId: null,
    libraryName: null,
    guide: null,
    data: {},
  })
  registerNotificationSource('window', () => [...told.values()])
}
