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
    const ours = await repeat(() => costOfStart(folder))
    const bare = await repeat(() => costOfBareStart(join(folder, 'bare')))
    console.log(
      `from start to the shown window: ${ours} ms; ` +
        `bare start of Node and the browser: ${bare} ms; ratio ${(ours / bare).toFixed(1)}`,
    )
  } finally {
    rmSync(folder, { recursive: true })
  }
}

/** Until its log says so. */
async function costOfStart(dataFolder: string): Promise<number> {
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
  const isShown = () =>
    existsSync(logFile) && readFileSync(logFile, 'utf8').includes('The app window is shown')
  while (!isShown()) {
    if (child.exitCode !== null) throw new Error('The application did not start')
    await wait(20)
  }
  const cost = workOfPrograms() - before
  child.kill()
  await ended
  return cost
}

async function costOfBareStart(profileFolder: string): Promise<number> {
  const before = workOfPrograms()
  await once(spawn(process.execPath, ['--eval', '0']), 'exit')
  const browser = await startBrowser({ profileFolder, kind: 'isolated' })
  const cost = workOfPrograms() - before
  await browser.end()
  return cost
}

/** The median. */
async function repeat(measure: () => Promise<number>): Promise<number> {
  const costs: number[] = []
  while (costs.length < RUNS) costs.push(await measure())
  return costs.sort((a, b) => a - b)[RUNS >> 1]!
}
