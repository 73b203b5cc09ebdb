/** What a computer with shared folders does when it is told to. */

import { existsSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setDataFolder } from '../../../src/main/dataFolder.ts'
import { closeDb, getDb } from '../../../src/main/storage/database.ts'
import { forgetContentKey, initContentKey } from '../../../src/main/storage/encryption.ts'
import { dbFilePath } from '../../../src/main/storage/files.ts'
import { adoptTeamLibrary } from '../../../src/main/storage/libraries.ts'
import { openTestLibrary, testKeystore } from '../../../src/main/storage/testLibrary.ts'
import { SharedFolder } from '../../../src/main/sync/folder/sharedFolder.ts'
import { initSodium } from '../../../src/main/sync/format/crypto.ts'
import type { DeviceKeys } from '../../../src/main/sync/format/ids.ts'
import { encodeKeys } from '../../../src/main/sync/format/keys.ts'
import { installSyncHost } from '../../../src/main/sync/host.ts'
import { openEpochKeys } from '../../../src/main/sync/members/epochKeys.ts'
import { findDevice } from '../../../src/main/sync/members/record.ts'
import { syncLibrary } from '../../../src/main/sync/pass.ts'
import { ensureDeviceKeys } from '../../../src/main/sync/store/deviceKeys.ts'
import { saveChain, saveEpochKeys } from '../../../src/main/sync/store/records.ts'
import { insertSyncRow, updateSyncRow } from '../../../src/main/sync/store/syncRow.ts'
import { setChance, shareTime } from '../../support/ownWorld.ts'
import { type Death, dieLater, liveOn, mortal, REMAINS, watchDatabase } from './death.ts'
import { foundLibraries, type SharedLibrary } from './founding.ts'
import { type Done, doWork } from './work.ts'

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
  watch()
  return folder
}

/** Goes on with a data folder as it was left. */
export async function reopen(folder: string, seed: number) {
  await settle(seed)
  setDataFolder(folder)
  const files = [dbFilePath(), `${dbFilePath()}-wal`]
  for (const file of files) {
    if (existsSync(`${file}${REMAINS}`)) renameSync(`${file}${REMAINS}`, file)
  }
  initContentKey(testKeystore)
  watch()
}

function watch() {
  shareTime(getDb())
  watchDatabase(getDb())
}

async function settle(seed: number) {
  await initSodium()
  closeDb()
  forgetContentKey()
  setChance(seed)
  installSyncHost({
    keystore: testKeystore,
    now: () => new Date(),
    openFolder: (root) => mortal(new SharedFolder(root)),
    takesPreReleases: () => false,
  })
}

/** Makes the new data folder that of a member's computer. */
export function joinLibraries(
  folder: string,
  keys: DeviceKeys,
  libraries: readonly (SharedLibrary & { root: string })[],
) {
  const db = getDb()
  writeFileSync(
    join(folder, 'device-keys.enc'),
    testKeystore.wrap(JSON.stringify(encodeKeys(keys))),
  )
  ensureDeviceKeys(db)
  for (const { id, file, chain, root } of libraries) {
    const head = chain.at(-1)!
    if (id !== 'local') adoptTeamLibrary(id, id, root)
    db.prepare("UPDATE libraries SET location = ?, role = 'owner' WHERE id = ?").run(root, id)
    insertSyncRow(id, file.libraryId, file)
    saveChain(id, chain)
    saveEpochKeys(id, openEpochKeys(head, keys.deviceId, keys)!)
    updateSyncRow(id, { member_id: findDevice(head, keys.deviceId)!.member.memberId })
  }
}

export function work(libraries: readonly string[], seed: number, death?: Death): Done {
  setChance(seed)
  if (death) dieLater(death)
  const done = doWork(libraries, seed)
  liveOn()
  return done
}

export async function pass(libraryId: string, seed: number, death?: Death) {
  setChance(seed)
  if (death) dieLater(death)
  const status = await syncLibrary(libraryId)
  liveOn()
  return status!.issues.map(({ code, key, message }) => `${code} ${key}: ${message}`)
}
