import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { startBrowser } from '../src/platform/window/browser.ts'
import { workOfPrograms } from './report.ts'

const RUNS = 5
const START_SCRIPT = fileURLToPath(new URL('../start.js', import.meta.url))

/** What it costs until the application is there, beside the bare start of what it consists of. */
export async function benchStart(): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-bench-'))
  try {
    await costOfStart(folder) // makes the library and installs the window's page
    const starts = await repeat(() => costOfStart(folder))
    const bareNode = await repeat(costOfNode)
    const bareBrowser = await repeat(() => costOfBrowser(join(folder, 'bare')))
    const ready = starts.map((start) => start.ready)
    const shown = starts.map((start) => start.shown)
    print('from start to "Ready"', ready, bareNode, 'bare start of Node')
    print('from start to the shown window', shown, bareBrowser, 'bare start of the browser')
  } finally {
    rmSync(folder, { recursive: true })
  }
}

/** Until two lines are in the log. */
async function costOfStart(dataFolder: string): Promise<{ ready: number; shown: number }> {
  const logFile = join(dataFolder, 'logs', 'brindlewick.log')
  rmSync(logFile, { force: true })
  const before = workOfPrograms()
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
  const costUntil = async (line: string): Promise<number> => {
    while (!(existsSync(logFile) && readFileSync(logFile, 'utf8').includes(line))) {
      if (child.exitCode !== null) throw new Error('The application did not start')
      await wait(20)
    }
    return workOfPrograms() - before
  }
  const costs = {
    ready: await costUntil('Ready: '),
    shown: await costUntil('The app window is shown'),
  }
  child.kill()
  await ended
  return costs
}

async function costOfNode(): Promise<number> {
  const before = workOfPrograms()
  await once(spawn(process.execPath, ['--eval', '0']), 'exit')
  return workOfPrograms() - before
}

async function costOfBrowser(profileFolder: string): Promise<number> {
  const before = workOfPrograms()
  const browser = await startBrowser({ profileFolder, kind: 'isolated' })
  const cost = workOfPrograms() - before
  await browser.end()
  return cost
}

async function repeat<Result>(measure: () => Promise<Result>): Promise<Result[]> {
  const results: Result[] = []
  for (let run = 0; run < RUNS; run++) results.push(await measure())
  return results
}

function print(name: string, ours: number[], bare: number[], bareName: string) {
  const [oursMs, bareMs] = [ours, bare].map((costs) => costs.sort((a, b) => a - b)[RUNS >> 1])
  const ratio = (oursMs / bareMs).toFixed(1)
  console.log(`${name}: ${oursMs} ms; ${bareName}: ${bareMs} ms; ratio ${ratio}`)
}
