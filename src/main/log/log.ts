/**
 * The back end's one activity log. Messages hold counts, kinds, results and durations,
 * never names or texts of what is in the library.
 */

import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { format } from 'node:util'
import { PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import {
  createDiagnosticsLog,
  type DiagnosticsLog,
  type DiagnosticsLogOptions,
  type LogLevel,
} from './logFile.ts'

const LOG_FOLDER = 'logs'

let installed: DiagnosticsLog | null = null

/** Writes one line; before the log is installed, nothing. */
export function logDiagnosticsEvent(level: LogLevel, source: string, message: string) {
  installed?.write(level, source, message)
}

export function diagnosticsLog(): DiagnosticsLog | null {
  return installed
}

/** Creates the log in the data folder `dir`, and notes from now on what else goes wrong. */
export function installDiagnosticsLog(options: Pick<DiagnosticsLogOptions, 'dir' | 'redaction'>) {
  if (installed) return
  const log = createDiagnosticsLog({ ...options, dir: join(options.dir, LOG_FOLDER) })
  installed = log
  logConsole(log)
  logUncaughtErrors(log)
  process.on('exit', log.flush)
}

/** How the log names a library. */
export function libraryLogLabel(libraryId: string): string {
  if (libraryId === PERSONAL_LIBRARY_ID) return 'personal library'
  return `shared library ${createHash('sha256').update(libraryId).digest('hex').slice(0, 6)}`
}

/** How the log names an error whose message may hold names or texts. */
export function errorKind(error: unknown): string {
  return (error instanceof Error && error.name) || 'error'
}

/** Console arguments as the console shows them. */
function formatArgs(args: unknown[]): string {
  try {
    return format(...args)
  } catch {
    return '(a message that could not be shown)'
  }
}

function logConsole(log: DiagnosticsLog) {
  let writing = false
  for (const level of ['warn', 'error'] as const) {
    const print = console[level]
    console[level] = (...args: unknown[]) => {
      print.apply(console, args)
      // Writing a line may itself print something.
      if (writing) return
      writing = true
      log.write(level, 'main', formatArgs(args))
      writing = false
    }
  }
}

function logUncaughtErrors(log: DiagnosticsLog) {
  process.on('uncaughtExceptionMonitor', (error) => {
    log.write('error', 'main', `An error nothing caught: ${formatArgs([error])}`)
    log.flush()
  })
  // One forgotten promise must not close the window over somebody's unsaved work.
  process.on('unhandledRejection', (reason) => {
    console.error('A promise failed and nothing handled it:', reason)
    log.flush()
  })
}
