/** What a computer with shared folders does when it is told to. */

import { setDataFolder } from '../../../src/main/dataFolder.ts'
import { closeDb, getDb } from '../../../src/main/storage/database.ts'
import { forgetContentKey, initContentKey } from '../../../src/main/storage/encryption.ts'
import { openTestLibrary, testKeystore } from '../../../src/main/storage/testLibrary.ts'
import { getSyncStatus } from '../../../src/main/sync/answers/syncStatus.ts'
import { removeMember, setMemberRole } from '../../../src/main/sync/flows/memberActions.ts'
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
  await settle(seed)
  const folder = openTestLibrary({ after: () => {} })
  shareTime(getDb())
  return folder
}

/** Goes on with a data folder as it was left. */
export async function reopen(folder: string, seed: number) {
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
    openFolder: (root) => troubled(new SharedFolder(root, { restMs: 0 })),
    takesPreReleases: () => false,
    copyUnshared: async () => {},
  })
}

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
  return status!.issues.map(({ code, key, message }) => `${code} ${key}: ${message}`)
}

/** Null puts the member out. */
export async function changeRole(
  libraryId: string,
  memberId: string,
  role: LibraryRole | null,
  seed: number,
) {
  setChance(seed)
  setTrouble({})
  const change = role ? setMemberRole(libraryId, memberId, role) : removeMember(libraryId, memberId)
  await change.catch(passRefusal)
}

export function isMember(libraryId: string): boolean {
  return getSyncStatus(libraryId).member
}

/** The ids of all that this computer has ever heard of. */
export function heardOf(libraryId: string): ReadonlySet<string> {
  return idsIn('sync_item_clock', libraryId)
}

/** What the person is told to be only here, and what was new by somebody who was put out too early. */
export function onlyHere(
  libraryId: string,
  ownerHeardOf: ReadonlySet<string>,
): ReadonlySet<string> {
  return idsIn('sync_outbox', libraryId).union(heardOf(libraryId).difference(ownerHeardOf))
}

function idsIn(table: string, libraryId: string): ReadonlySet<string> {
  const rows = getDb().prepare(`SELECT item_id AS id FROM ${table} WHERE library_id = ?`)
  return new Set(rows.all(libraryId).map(({ id }) => String(id)))
}
