/** Long proofs, run by `npm run prove`; `npm test` runs a short sample of each. */

import { availableParallelism } from 'node:os'
import { measureLargeBackup, proveKilledBackups } from './backups.ts'
import { burglaries, playBurglary } from './burglaries/burglaries.ts'
import { proveCards } from './cards.ts'
import { proveDocuments } from './documents.ts'
import { proveEditor } from './editor.ts'
import { proveHostile } from './hostile.ts'
import { proveHostileFolder } from './hostileFolder.ts'
import { proveKills } from './kill.ts'
import { proveKilledAnswers } from './killedAnswers.ts'
import { proveLists } from './lists.ts'
import { proveMemberLists } from './memberLists.ts'
import { proveFolders } from './sync/folders.ts'
import { proveHistories } from './sync/histories.ts'
import { proveLives, proveOwnLives } from './sync/lives.ts'
import { proveSettings } from './sync/settings.ts'
import { proveStories } from './sync/stories.ts'
import { proveWriters } from './sync/writers.ts'
import { proveThefts } from './thefts/thefts.ts'
import { proveWrittenTexts } from './writtenTexts.ts'

/** Each run draws other texts, moments and requests. With its seed, a proof draws them again. */
const seed = Date.now() % 1_000_000
console.log(`Drawn with the seed ${seed}:`)

proveEditor(10_000, seed)
console.log('passed  10,000 random texts through the block editor')
console.log(`passed  ${proveDocuments(1000, seed)} real documents, edited, copied and drawn`)
console.log(
  `passed  ${proveWrittenTexts(5000, seed)} texts, written by people and AIs, read by AIs`,
)
await proveKills(1000, seed)
console.log('passed  1,000 kills of a library at work')
await proveKilledAnswers(30, seed)
console.log('passed  30 kills in the middle of an answer')
await proveHostile(100_000, seed)
console.log('passed  100,000 hostile requests')
const wait = await proveHostileFolder(500, seed)
console.log(
  `passed  500 hostile files beside three programs; the longest answer took ${Math.round(wait)} ms`,
)
await proveCards(10_000, seed)
console.log('passed  10,000 changes that a tricky model had a person allow')
await proveMemberLists(500)
console.log('passed  500 histories of a member list that several computers change')
await proveWriters(500, 1)
console.log('passed  500 stories of people and AI apps that write in the same items')
await proveWriters(500, 2)
console.log('passed  500 such stories on two computers')
await proveStories(20_000)
console.log('passed  20,000 short stories of edits that cross each other')
await proveSettings(1000)
console.log('passed  1,000 histories of settings that are changed on several computers')
await proveHistories(1000)
console.log('passed  1,000 histories of libraries whose changes arrive late and in any order')
await proveFolders(1000)
console.log('passed  1,000 histories of computers that share libraries through a lagging cloud')
for (let library = 0; library < 200; library++) proveLists(1000, seed + library)
console.log('passed  200,000 random changes, with every list put together from what was new')
await proveKilledBackups(100, seed)
console.log('passed  100 kills of a program that backs up and restores')
const grown = await measureLargeBackup({
  blocks: 10_000,
  versionsOfEach: 4,
  attachmentMegabytes: 1000,
})
console.log(`passed  a backup with 1,000 MB of files; the program grew by ${Math.round(grown)} MB`)
await proveLives(200)
console.log('passed  200 lives of a team whose computers are lost, copied, removed and replaced')
await proveOwnLives(200)
console.log('passed  200 lives of a personal library whose computers are lost, copied and replaced')
const worlds = Math.ceil(availableParallelism() / 2)
const begunAnew = await proveThefts({ thefts: 2000, poses: 500, honest: 500, worlds })
console.log(
  `passed  2,000 thieves who press whatever a stolen computer offers; ${begunAnew} of them made its owner begin anew`,
)
console.log('passed  500 such stories with an owner of a team who is a thief')
console.log('passed  500 such stories without a thief, in which nobody is out')
await proveThefts({ thefts: 0, poses: 500, honest: 500, worlds, onlyTeams: true })
console.log('passed  1,000 such stories of somebody who doesn’t sync their personal library')
for (const name of burglaries) await playBurglary(name)
console.log(
  `passed  ${burglaries.length} burglaries, after which the owner is in and the thief is out`,
)
