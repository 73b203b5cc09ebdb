/**
 * npm run bench: what a person waits for in a library of 10,000 items, and what our work costs
 * beside the bare work that it can't go below.
 * npm run bench -- 1000 10000 50000: only what a person waits for, in libraries of these sizes.
 */

import { benchApi } from './api.ts'
import { benchBrowsing } from './browsing.ts'
import { benchBuilding } from './building.ts'
import { benchChat } from './chat.ts'
import { benchHome } from './home.ts'
import { benchInterface } from './interface.ts'
import { benchLargeLibrary } from './largeLibrary.ts'
import { benchLibrary } from './library.ts'
import { benchQuietSync } from './quietSync.ts'
import { benchStart } from './start.ts'
import { benchSync } from './sync.ts'
import { benchText } from './text.ts'
import { benchTyping } from './typing.ts'
import { benchWaits } from './waits.ts'

const MEASURE_MS = 500

/** Measures two pieces of work in turn and prints their medians and their ratio. */
async function report(name: string, ours: () => unknown, bare: () => unknown, bareName: string) {
  const [oursMs, bareMs] = [await median(ours), await median(bare)]
  const ratio = (oursMs / bareMs).toFixed(1)
  console.log(`${name}: ${format(oursMs)}; ${bareName}: ${format(bareMs)}; ratio ${ratio}`)
}

async function median(work: () => unknown): Promise<number> {
  await work() // warm up
  const times: number[] = []
  const start = performance.now()
  while (times.length < 5 || performance.now() - start < MEASURE_MS) {
    const before = performance.now()
    await work()
    times.push(performance.now() - before)
  }
  return times.sort((a, b) => a - b)[times.length >> 1]
}

function format(ms: number): string {
  return ms < 1 ? `${(ms * 1000).toFixed(0)} µs` : `${ms.toFixed(1)} ms`
}

const sizes = process.argv.slice(2).map(Number)
await benchWaits(sizes.length > 0 ? sizes : [10_000])
if (sizes.length === 0) {
  await benchStart()
  await benchText(report)
  await benchLibrary(report)
  await benchSync()
  await benchQuietSync(report)
  await benchApi(report)
  await benchBrowsing(report)
  await benchChat(report)
  await benchInterface(report)
  await benchBuilding()
  await benchTyping(report)
  await benchLargeLibrary(report)
  await benchHome()
}
