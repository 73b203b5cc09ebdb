/** What a computer with shared folders does when it is told to. */

import { setDataFolder } from '../../../src/main/dataFolder.ts'
import { closeDb, getDb } from '../../../src/main/storage/database.ts'
import { forgetContentKey, initContentKey } from '../../../src/main/storage/encryption.ts'
import { openTestLibrary, testKeystore } from '../../../src/main/storage/testLibrary.ts'
import { getSyncStatus } from '../../../src/main/sync/answers/syncStatus.ts'
import {
  handApprovingRole,
  removeMember,
  revokeDevices,
  setMemberRole,
} from '../../../src/main/sync/flows/memberActions.ts'
import { takeLeftOut } from '../../../src/main/sync/flows/takeLeftOut.ts'
import { SharedFolder } from '../../../src/main/sync/folder/sharedFolder.ts'
import { initSodium } from '../../../src/main/sync/format/crypto.ts'
import { installSyncHost } from '../../../src/main/sync/host.ts'
import { syncLibrary } from '../../../src/main/sync/pass.ts'
import type { LibraryRole } from '../../../src/shared/items.ts'
import { setChance, shareTime } from '../../support/ownWorld.ts'
import { foundLibraries } from './founding.ts'
import { setTrouble, type Trouble, troubled } from './trouble.ts'
import { type Done, doWork, passRefusal } from './work.ts'

export { joinLibraries as join } from './founding.ts'
export { libraryState, textsOf } from './state.ts'

export async function found(seed: number) {
  await initSodium()
  setChance(seed)
  return foundLibraries()
}

/** Begins with an empty library. Gives its data folder. */
export async function begin(seed: number): Promise<string> {
  // Closes the database from before and drops its key, so it has to come before a new library is
  // opened.
  await settle(seed)
  // The empty `after` ignores whatever is handed to it, so no clean-up is run through it: the
  // folder outlasts this call, and the caller deletes it.
  const folder = openTestLibrary({ after: () => {} })
  shareTime(getDb())
  return folder
}

/** Goes on with a data folder as it was left. */
export async function reopen(folder: string, seed: number) {
  // The old database and key have to be gone before the folder changes; `getDb` then opens what
  // lies in the folder given.
  await settle(seed)
  setDataFolder(folder)
  initContentKey(testKeystore)
  shareTime(getDb())
}

async function settle(seed: number) {
  await initSodium()
  closeDb()
  forgetContentKey()
  setChance(seed)
  installSyncHost({
    keystore: testKeystore,
    now: () => new Date(),
    // Each folder that is opened gets wrapped, so that the trouble set for a task can reach the
    // calls of a pass.
    openFolder: (root) => troubled(new SharedFolder(root, { restMs: 0 })),
    takesPreReleases: () => false,
    copyDeleted: async () => {},
  })
}

/**
 * Without `trouble` an empty one is set, so that what an earlier call was given doesn't go on into
 * this one.
 */
export function work(libraries: readonly string[], seed: number, trouble: Trouble = {}): Done {
  setChance(seed)
  setTrouble(trouble)
  return doWork(libraries, seed)
}

/** Gives what it left to tell. */
export async function pass(
  libraryId: string,
  seed: number,
  trouble: Trouble = {},
): Promise<string[]> {
  setChance(seed)
  setTrouble(trouble)
  const status = await syncLibrary(libraryId)
  // One line for each issue, its code first; `History` writes them into its log.
  return status!.issues.map(({ code, key, message }) => `${code} ${key}: ${message}`)
}

/** Null puts the member out. */
export async function changeRole(
  libraryId: string,
  memberId: string,
  role: LibraryRole | null,
  seed: number,
) {
  await answer(seed, () =>
    role ? setMemberRole(libraryId, memberId, role) : removeMember(libraryId, memberId),
  )
}

export async function handOn(libraryId: string, deviceId: string, seed: number) {
  await answer(seed, () => handApprovingRole(libraryId, deviceId))
}

export async function removePc(libraryId: string, deviceId: string, seed: number) {
  await answer(seed, () => revokeDevices(libraryId, [deviceId]))
}

/** Takes in all that came after a removal. Gives of which computers. */
export async function takeAllLeftOut(libraryId: string, seed: number): Promise<string[]> {
  // Listed before the first is taken in, so the loop goes through a fixed list, however the status
  // changes meanwhile.
  const left = getSyncStatus(libraryId).issues.filter(({ code }) => code === 'left-out')
  await answer(seed, async () => {
    for (const { key, detail } of left) await takeLeftOut(libraryId, key, detail!)
  })
  // Each key is the device id of the computer that was left out. An empty list for all libraries
  // ends the caller's rounds of settling and comparing.
  return left.map(({ key }) => key)
}

/**
 * Takes a function and not a promise, so that the flow begins only after chance and trouble are
 * set. An error from it goes to `passRefusal` first, not straight to the caller.
 */
async function answer(seed: number, flow: () => Promise<unknown>) {
  setChance(seed)
  setTrouble({})
  await flow().catch(passRefusal)
}

/** How this computer stands in the library, and the codes of what it tells its person. */
export function standing(libraryId: string) {
  // By `approving` the caller finds which of Ana's computers can change roles now: it asks them in
  // turn.
  const { member, approving, issues } = getSyncStatus(libraryId)
  return { member, approving, issues: issues.map(({ code }) => code) }
}

/** What waits here for a role that allows it. */
export function waitingIds(libraryId: string): ReadonlySet<string> {
  // An item with several waiting rows counts once. The comparison hands these ids to the state of
  // both computers, so that both are read with the same exceptions.
  const rows = getDb().prepare('SELECT item_id AS id FROM sync_outbox WHERE library_id = ?')
  return new Set(rows.all(libraryId).map(({ id }) => String(id)))
}
