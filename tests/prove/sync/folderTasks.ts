/** What a computer with shared folders does when it is told to. */

import { existsSync, renameSync } from 'node:fs'
import { setDataFolder } from '../../../src/main/dataFolder.ts'
import { closeDb, getDb } from '../../../src/main/storage/database.ts'
import { forgetContentKey, initContentKey } from '../../../src/main/storage/encryption.ts'
import { dbFilePath } from '../../../src/main/storage/files.ts'
import { openTestLibrary, testKeystore } from '../../../src/main/storage/testLibrary.ts'
import { SharedFolder } from '../../../src/main/sync/folder/sharedFolder.ts'
import { initSodium } from '../../../src/main/sync/format/crypto.ts'
import type { DeviceKeys } from '../../../src/main/sync/format/ids.ts'
import { installSyncHost } from '../../../src/main/sync/host.ts'
import { syncLibrary } from '../../../src/main/sync/pass.ts'
import { setChance, shareTime } from '../../support/ownWorld.ts'
import { type Death, dieLater, liveOn, mortal, REMAINS, watchDatabase } from './death.ts'
import { foundLibraries, joinLibraries } from './founding.ts'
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

export function join(
  dataFolder: string,
  keys: DeviceKeys,
  libraries: Parameters<typeof joinLibraries>[2],
) {
  joinLibraries(dataFolder, keys, libraries)
  // No power cut undoes the beginning.
  watchDatabase(getDb())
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
