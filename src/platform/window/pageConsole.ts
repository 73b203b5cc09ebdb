/** Warnings and errors that a page writes to its console. */

import type { Session } from './protocol.ts'

export interface ConsoleMessage {
  level: 'warning' | 'error'
  text: string
  /** The address of the script that wrote it, or that could not be loaded, where known. */
  script?: string
  /** Counted from 1. */
  line?: number
}

export async function reportConsole(session: Session, report: (message: ConsoleMessage) => void) {
  session.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
    if (type !== 'warning' && type !== 'error') return
    const text = args.map((arg) => String(arg.value ?? arg.description ?? arg.type)).join(' ')
    const caller = stackTrace?.callFrames[0]
    report({ level: type, text, script: caller?.url, line: caller && caller.lineNumber + 1 })
  })
  session.on('Runtime.exceptionThrown', ({ exceptionDetails: details }) => {
    const text = details.exception?.description ?? details.text
    report({ level: 'error', text, script: details.url, line: details.lineNumber + 1 })
  })
  session.on('Log.entryAdded', ({ entry: { level, text, url, lineNumber } }) => {
    if (level !== 'warning' && level !== 'error') return
    report({
      level,
      text,
      // What a failed request asked for may be a text of the person's.
      script: url?.split('?')[0],
      line: lineNumber === undefined ? undefined : lineNumber + 1,
    })
  })
  await session.send('Log.enable')
}
