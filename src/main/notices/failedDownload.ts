import { errorKind, logDiagnosticsEvent } from '../log/log.ts'
import { savingProblem } from '../storage/diskProblems.ts'
import { DISMISS } from './noticeTexts.ts'
import { registerNotificationSource } from './notifications.ts'

/** Tells of the last download that couldn't be saved, until the person has read it. */
export function noteFailedDownload(fileName: string, error: NodeJS.ErrnoException) {
  // The file may be named after a document: the log does without its name and place.
  const reason = error.code ?? errorKind(error)
  logDiagnosticsEvent('warn', 'app', `A download could not be saved: ${reason}`)
  const createdAt = new Date().toISOString()
  registerNotificationSource('failed-download', () => [
    {
      id: `failed-download:${createdAt}`,
      kind: 'action',
      source: 'window',
      code: 'failed-download',
      title: `“${fileName}” wasn’t saved`,
      message: (savingProblem(error) ?? error).message,
      libraryId: null,
      libraryName: null,
      createdAt,
      guide: null,
      actions: [DISMISS],
      data: {},
    },
  ])
}

export function forgetFailedDownload() {
  registerNotificationSource('failed-download', () => [])
}
