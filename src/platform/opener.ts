/** Hands files and addresses to the system, which knows the program for each. */

import { spawn } from 'node:child_process'
import { appendFileSync } from 'node:fs'
import { dirname } from 'node:path'

/** Each answers false when the system could not do it. */
export interface Opener {
  openPath(path: string): Promise<boolean>
  /** Shows a file in its folder. */
  showItemInFolder(path: string): Promise<boolean>
  openExternal(address: string): Promise<boolean>
}

/** Names a file that records what would have been opened; also heeded once installed. */
export const TEST_OPEN_LOG_ENV = 'BRINDLEWICK_TEST_OPEN_LOG'

/** Some systems' helpers stay for as long as the program that they opened. */
const OPENED_AFTER_MS = 3000

export function currentOpener(env: NodeJS.ProcessEnv = process.env): Opener {
  const logFile = env[TEST_OPEN_LOG_ENV]
  return logFile ? recordingOpener(logFile) : systemOpener
}

const systemOpener: Opener = {
  openPath: (path) => run(OPEN_COMMAND, [path]),
  showItemInFolder(path) {
    if (process.platform === 'darwin') return run(OPEN_COMMAND, ['-R', path])
    if (process.platform === 'win32') return run(OPEN_COMMAND, [`/select,${path}`])
    return run(OPEN_COMMAND, [dirname(path)])
  },
  openExternal: (address) => run(OPEN_COMMAND, [address]),
}

const OPEN_COMMAND = { darwin: 'open', win32: 'explorer' }[process.platform as string] ?? 'xdg-open'

/** The arguments are a list: no shell ever reads what is in them. */
function run(command: string, args: string[]): Promise<boolean> {
  return new Promise((resolve) => {
    const child = spawn(command, args, { detached: true, stdio: 'ignore' })
    child.unref()
    child.on('error', () => resolve(false))
    // Windows' explorer ends with 1 whatever it did.
    child.on('exit', (code) => resolve(code === 0 || process.platform === 'win32'))
    setTimeout(resolve, OPENED_AFTER_MS, true).unref()
  })
}

function recordingOpener(logFile: string): Opener {
  const record = (action: keyof Opener) => async (target: string) => {
    appendFileSync(logFile, `${JSON.stringify({ action, target })}\n`)
    return true
  }
  return {
    openPath: record('openPath'),
    showItemInFolder: record('showItemInFolder'),
    openExternal: record('openExternal'),
  }
}
