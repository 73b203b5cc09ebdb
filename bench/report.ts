import { readdirSync, readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'

/** Does two pieces of work in turn and prints what each costs, and their ratio. */
export type Report = (
  name: string,
  ours: () => unknown,
  bare: () => unknown,
  bareName: string,
) => Promise<void>

/** Milliseconds of processor time since some moment: other work on this computer doesn't count. */
type Clock = () => number | Promise<number>

const MEASURE_MS = 500
const LONGEST_MS = 10_000
/** Linux counts the work of a program in hundredths of a second. */
const MS_PER_TICK = 10

export function reportBy(clock: Clock): Report {
  return async (name, ours, bare, bareName) => {
    const [oursMs, bareMs] = [await cost(clock, ours), await cost(clock, bare)]
    const ratio = (oursMs / bareMs).toFixed(1)
    console.log(`${name}: ${format(oursMs)}; ${bareName}: ${format(bareMs)}; ratio ${ratio}`)
  }
}

/** The mean of many times, since a clock of processes counts in steps. */
async function cost(clock: Clock, work: () => unknown): Promise<number> {
  await work() // warm up
  const [before, startedAt] = [await clock(), performance.now()]
  for (let times = 1; ; times++) {
    await work()
    const spent = (await clock()) - before
    const isEnough = spent >= MEASURE_MS || performance.now() - startedAt >= LONGEST_MS
    if (times >= 5 && isEnough) return spent / times
  }
}

export function ownWork(): number {
  const { user, system } = process.cpuUsage()
  return (user + system) / 1000
}

/**
 * What the programs cost that this one has started, with all that those have started. Linux alone
 * tells it.
 */
export function workOfPrograms(): number {
  if (process.platform !== 'linux') return Number.NaN
  const programs = readdirSync('/proc').flatMap((pid) => {
    try {
      // Behind the name, which may hold anything: state, parent, …
      const [, parent, ...rest] = readFileSync(`/proc/${pid}/stat`, 'utf8')
        .split(') ')
        .at(-1)!
        .split(' ')
      const [own, ownSystem, ended, endedSystem] = rest.slice(9).map(Number)
      return { pid, parent, own: own + ownSystem, ended: ended + endedSystem }
    } catch {
      return [] // no program, or one that has ended meanwhile
    }
  })
  const started = new Set([String(process.pid)])
  // The loop also visits what it adds.
  for (const id of started) {
    for (const { pid, parent } of programs) if (parent === id) started.add(pid)
  }
  const ticks = programs
    .filter(({ pid }) => started.has(pid))
    .map(({ pid, own, ended }) => (pid === String(process.pid) ? ended : own + ended))
  return ticks.reduce((sum, count) => sum + count, 0) * MS_PER_TICK
}

/** What the browser's pages cost, also those that have been replaced since. */
export async function workOfPages(page: Page): Promise<Clock> {
  const session = await page.context().browser()!.newBrowserCDPSession()
  const times = new Map<number, number>()
  return async () => {
    const { processInfo } = await session.send('SystemInfo.getProcessInfo')
    for (const { type, id, cpuTime } of processInfo) {
      if (type === 'renderer') times.set(id, cpuTime * 1000)
    }
    return times.values().reduce((sum, time) => sum + time, 0)
  }
}

function format(ms: number): string {
  return ms < 1 ? `${(ms * 1000).toFixed(0)} µs` : `${ms.toFixed(1)} ms`
}
