import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { startBrowser } from '../src/platform/window/browser.ts'

const RUNS = 5
const START_SCRIPT = fileURLToPath(new URL('../start.js', import.meta.url))

/** How long the application takes to be there, beside the bare start of what it consists of. */
export async function benchStart(): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-bench-'))
  try {
    await timeStart(folder) // makes the library and installs the window's page
    const starts = await repeat(() => timeStart(folder))
    const bareNode = await repeat(timeBareNode)
    const bareBrowser = await repeat(() => timeBareBrowser(join(folder, 'bare')))
    const ready = starts.map((start) => start.ready)
    const shown = starts.map((start) => start.shown)
    print('from start to "Ready"', ready, bareNode, 'bare start of Node')
    print('from start to the shown window', shown, bareBrowser, 'bare start of the browser')
  } finally {
    rmSync(folder, { recursive: true })
  }
}

/** Milliseconds until two lines of the log, by their own times. */
async function timeStart(dataFolder: string): Promise<{ ready: number; shown: number }> {
  const logFile = join(dataFolder, 'logs', 'brindlewick.log')
  rmSync(logFile, { force: true })
  const startedAt = Date.now()
  const child = spawn(process.execPath, [START_SCRIPT], {
    stdio: 'ignore',
    env: {
      ...process.env,
      BRINDLEWICK_USER_DATA_DIR: dataFolder,
      BRINDLEWICK_API_PORT: '31829',
      XDG_DATA_HOME: join(dataFolder, 'share'),
    },
  })
  const ended = once(child, 'exit')
  const timeOf = (line: string): number => {
    const log = existsSync(logFile) ? readFileSync(logFile, 'utf8') : ''
    const found = log.split('\n').find((each) => each.includes(line))
    return found ? Date.parse(found.split(' ')[0]) - startedAt : 0
  }
  while (timeOf('The app window is shown') === 0) {
    if (child.exitCode !== null) throw new Error('The application did not start')
    await wait(50)
  }
  const times = { ready: timeOf('Ready: '), shown: timeOf('The app window is shown') }
  child.kill()
  await ended
  return times
}

async function timeBareNode(): Promise<number> {
  const startedAt = Date.now()
  await once(spawn(process.execPath, ['--eval', '0']), 'exit')
  return Date.now() - startedAt
}

async function timeBareBrowser(profileFolder: string): Promise<number> {
  const startedAt = Date.now()
  const browser = await startBrowser({ profileFolder, kind: 'isolated' })
  const time = Date.now() - startedAt
  await browser.end()
  return time
}

async function repeat<Result>(measure: () => Promise<Result>): Promise<Result[]> {
  const results: Result[] = []
  for (let run = 0; run < RUNS; run++) results.push(await measure())
  return results
}

function print(name: string, ours: number[], bare: number[], bareName: string) {
  const [oursMs, bareMs] = [ours, bare].map((times) => times.sort((a, b) => a - b)[RUNS >> 1])
  const ratio = (oursMs / bareMs).toFixed(1)
  console.log(`${name}: ${oursMs} ms; ${bareName}: ${bareMs} ms; ratio ${ratio}`)
}
