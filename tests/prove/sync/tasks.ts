/** What a computer of a history does when it is told to. */

import { getDb } from '../../../src/main/storage/database.ts'
import { withoutSyncCapture } from '../../../src/main/storage/transactions.ts'
import { followReturned } from '../../../src/main/sync/changes/moved/returned.ts'
import { splitMovedEdits } from '../../../src/main/sync/changes/moved/splitting.ts'
import { seedPreferences } from '../../../src/main/sync/changes/sending/seeds.ts'
import {
  type Line,
  openTestPc,
  takeLine,
  writeLines,
} from '../../../src/main/sync/changes/testPcs.ts'
import { setChance, shareTime } from '../../support/ownWorld.ts'
import { Random } from '../../support/random.ts'
import { type Choice, choose, chosen } from './choices.ts'
import { libraryState } from './state.ts'
import { type Done, doWork, makeLibrary } from './work.ts'

export { textsOf } from './state.ts'
export { makeLibrary }

type Pc = {
  person: string
  approvedIn: number
  /** By library, what is about items that lie in another one here. */
  heldUp: Map<string, Line[]>
}

let pc: Pc
const ends: (() => void)[] = []

/** Everything begins anew, in an empty library. */
export async function begin(person: string, teams: readonly string[], seed: number) {
  for (const end of ends.splice(0)) end()
  setChance(seed)
  await openTestPc({ after: (end) => ends.push(end) }, teams)
  shareTime(getDb())
  pc = { person, approvedIn: 1, heldUp: new Map() }
}

/** People have an id of their own in each library. */
function memberIn(libraryId: string): string {
  return `${pc.person}-${libraryId}`
}

export function stateOf(libraryId: string) {
  return libraryState(libraryId, memberIn(libraryId))
}

export function work(libraries: readonly string[], seed: number): Done {
  setChance(seed)
  return doWork(libraries, seed)
}

/** `joining` others, or as the first in its library. */
export function beginSettings(joining: boolean, approvedIn: number) {
  pc.approvedIn = approvedIn
  seedPreferences(getDb(), 'S', joining)
}

export function chooseSetting(seed: number, text: string): Choice {
  return choose(new Random(seed), text)
}

export function chosenSetting(entry: string): string | null {
  return chosen(entry)
}

/** What waits, as lines for the others. */
export function write(libraryId: string): Line[] {
  return writeLines(libraryId, memberIn(libraryId), undefined, pc.approvedIn)
}

/** Lines of others, those of one computer in their order. Gives what became of them. */
export function read(libraryId: string, lines: readonly Line[]): string[] {
  const db = getDb()
  const heldUp = pc.heldUp.getOrInsertComputed(libraryId, () => [])
  const results = withoutSyncCapture(db, () =>
    lines.map((line) => takeLine(libraryId, line, memberIn(libraryId))),
  )
  heldUp.push(...lines.filter((_line, index) => results[index] === 'collision'))
  return results
}

/** What stood in the way of a change may have gone to another library since. */
export function readAgain(libraryId: string) {
  const db = getDb()
  followReturned(db, libraryId)
  splitMovedEdits(db, libraryId)
  const heldUp = pc.heldUp.get(libraryId) ?? []
  pc.heldUp.set(
    libraryId,
    withoutSyncCapture(db, () =>
      heldUp.filter((line) => takeLine(libraryId, line, memberIn(libraryId)) === 'collision'),
    ),
  )
}
