/**
 * Long proofs; `npm test` runs a short sample of each.
 *
 *     npm run prove                     all of them, which takes hours
 *     npm run prove -- folders          one of them
 *     npm run prove -- folders 41       what failed there, and only that
 *     npm run prove -- folders 1 250    a part: 250 from the first on
 */

import { fork } from 'node:child_process'
import { once } from 'node:events'
import { availableParallelism } from 'node:os'
import { fileURLToPath } from 'node:url'
import { measureLargeBackup, proveKilledBackups } from './backups.ts'
import { burglaries, proveBurglaries } from './burglaries/burglaries.ts'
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

const worlds = Math.ceil(availableParallelism() / 2)

/** How many there are, what they are, and what plays so many of them. A number that it gives stands at #. */
type Proof = [count: number, what: string, play: (count: number, first: number) => unknown]

/** Each run draws others. With its seed in place of a first one, a proof draws the same again. */
const DRAWN: Record<string, Proof> = {
  editor: [10_000, 'random texts through the block editor', proveEditor],
  documents: [1000, '# real documents, edited, copied and drawn', proveDocuments],
  writtenTexts: [5000, '# texts, written by people and AIs, read by AIs', proveWrittenTexts],
  kills: [1000, 'kills of a library at work', proveKills],
  killedAnswers: [30, 'kills in the middle of an answer', proveKilledAnswers],
  hostile: [100_000, 'hostile requests', proveHostile],
  hostileFolder: [500, 'hostile files; the longest answer took # ms', proveHostileFolder],
  cards: [10_000, 'changes that a tricky model had a person allow', proveCards],
  lists: [
    200,
    'libraries whose lists are put together from 1,000 changes each',
    (libraries, seed) => {
      for (let library = 0; library < libraries; library++) proveLists(1000, seed + library)
    },
  ],
  killedBackups: [100, 'kills of a program that backs up and restores', proveKilledBackups],
  largeBackup: [
    1000,
    'MB of files in a backup; the program grew by # MB',
    (attachmentMegabytes) =>
      measureLargeBackup({ blocks: 10_000, versionsOfEach: 4, attachmentMegabytes }),
  ],
}

/** Each run plays the same ones, from 1 on: so a new failure comes from the last change. */
const PLAYED: Record<string, Proof> = {
  memberLists: [500, 'histories of a member list that several computers change', proveMemberLists],
  writers: [500, 'stories of people and AI apps that write in the same items', proveWriters],
  writersOnTwo: [
    500,
    'such stories on two computers',
    (stories, first) => proveWriters(stories, first, 2),
  ],
  stories: [20_000, 'short stories of edits that cross each other', proveStories],
  settings: [1000, 'histories of settings that are changed on several computers', proveSettings],
  histories: [1000, 'histories of changes that arrive late and in any order', proveHistories],
  folders: [1000, 'histories of computers with a lagging cloud between them', proveFolders],
  lives: [200, 'lives of a team whose computers are lost, copied and replaced', proveLives],
  ownLives: [200, 'such lives of a personal library', proveOwnLives],
  thefts: [
    3000,
    'stories of thieves; # made the owner begin anew',
    (stories, first) =>
      proveThefts({ thefts: 2000, poses: 500, honest: 500, stories, first, worlds }),
  ],
  teamThefts: [
    1000,
    'such stories of somebody who syncs only a team’s library',
    (stories, first) =>
      proveThefts({ thefts: 0, poses: 500, honest: 500, stories, first, worlds, onlyTeams: true }),
  ],
  burglaries: [burglaries.length, 'burglaries, played with whole back ends', proveBurglaries],
}

// Whoever started this may have gone, perhaps killed. To wait for that alone keeps nothing running.
process.on('disconnect', () => process.exit(1))
process.channel?.unref()
const [name, ...numbers] = process.argv.slice(2)
process.exit((name ? await prove(name, ...numbers.map(Number)) : await proveAll()) ? 0 : 1)

/** Each has a process of its own: however one of them ends, the others are played. */
async function proveAll(): Promise<boolean> {
  const failed: string[] = []
  for (const proof of Object.keys({ ...DRAWN, ...PLAYED })) {
    const [code] = await once(fork(fileURLToPath(import.meta.url), [proof]), 'exit')
    if (code !== 0) failed.push(proof)
  }
  console.log(failed.length > 0 ? `Failed: ${failed.join(', ')}` : 'All have passed.')
  return failed.length === 0
}

async function prove(name: string, first?: number, most?: number): Promise<boolean> {
  const proofs = { ...DRAWN, ...PLAYED }
  if (!(name in proofs)) {
    console.log(`These can be played: ${Object.keys(proofs).join(', ')}`)
    return false
  }
  const [all, what, play] = proofs[name]
  const isDrawn = name in DRAWN
  const from = first ?? (isDrawn ? Date.now() % 1_000_000 : 1)
  const count = most ?? (isDrawn || first === undefined ? all : 1)
  const startedAt = Date.now()
  const played = () => `${name} ${from} ${count} (${Math.round((Date.now() - startedAt) / 1000)} s)`
  try {
    const given = await play(count, from)
    console.log(`passed  ${played()}: ${what.replace('#', String(Math.round(Number(given))))}`)
    return true
  } catch (error) {
    console.error(error)
    console.log(`FAILED  ${played()}: ${what}`)
    return false
  }
}
