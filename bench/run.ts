/**
 * npm run bench: what a person waits for in a library of 10,000 items, by the clock, and what our
 * work costs beside the bare work that it can't go below, in processor time.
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
import { ownWork, reportBy } from './report.ts'
import { benchStart } from './start.ts'
import { benchSync } from './sync.ts'
import { benchText } from './text.ts'
import { benchTyping } from './typing.ts'
import { benchWaits } from './waits.ts'

const report = reportBy(ownWork)
const sizes = process.argv.slice(2).map(Number)
console.log('What a person waits for, by the clock:')
await benchWaits(sizes.length > 0 ? sizes : [10_000])
if (sizes.length === 0) {
  await benchHome()
  console.log('\nWhat our work costs beside the least that the job needs, in processor time:')
  await benchStart()
  await benchText(report)
  await benchLibrary(report)
  await benchSync()
  await benchQuietSync(report)
  await benchApi(report)
  await benchBrowsing(report)
  await benchChat(report)
  await benchInterface()
  await benchBuilding()
  await benchTyping()
  await benchLargeLibrary()
}
