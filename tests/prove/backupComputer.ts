/*
 * Opens and closes a library within the calling process, with a test keystore and a sync host that
 * shares nothing. Host, data folder, content key and database are set for the whole process, so
 * `closeComputer` has to run before another folder is opened.
 */
import { setDataFolder } from '../../src/main/dataFolder.ts'
import { closeDb, getDb } from '../../src/main/storage/database.ts'
import { forgetContentKey, initContentKey } from '../../src/main/storage/encryption.ts'
import { testKeystore } from '../../src/main/storage/testLibrary.ts'
import { initSodium } from '../../src/main/sync/format/crypto.ts'
import { installSyncHost } from '../../src/main/sync/host.ts'
import { installSyncIdentitySetup } from '../../src/main/sync/store/identity.ts'

export const KEPT_BACKUPS = 3
/** So many that a restore takes a moment. */
export const TEAM_BLOCKS = 300

/** Opens the library in this folder, with all that a backup needs. */
export async function openComputer(dataFolder: string) {
  await initSodium()
  installSyncHost({
    keystore: testKeystore,
    now: () => new Date(),
    // A backup needs no shared folder, so asking for one fails at once.
    openFolder: (root) => {
      throw new Error(`Nothing is shared through ${root}.`)
    },
    takesPreReleases: () => false,
    copyDeleted: async () => {},
  })
  installSyncIdentitySetup()
  setDataFolder(dataFolder)
  initContentKey(testKeystore)
  getDb()
}

export function closeComputer() {
  closeDb()
  forgetContentKey()
}
