/** What a computer with shared folders does when it is told to. */

import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setDataFolder } from '../../../src/main/dataFolder.ts'
import { closeDb, getDb } from '../../../src/main/storage/database.ts'
import { forgetContentKey, initContentKey } from '../../../src/main/storage/encryption.ts'
import { adoptTeamLibrary, setLibraryLocation } from '../../../src/main/storage/libraries.ts'
import { testKeystore } from '../../../src/main/storage/testLibrary.ts'
import { SharedFolder } from '../../../src/main/sync/folder/sharedFolder.ts'
import { initSodium, signValue } from '../../../src/main/sync/format/crypto.ts'
import { type DeviceKeys, FORMAT } from '../../../src/main/sync/format/ids.ts'
import { encodeKeys } from '../../../src/main/sync/format/keys.ts'
import type { LibraryFile } from '../../../src/main/sync/format/libraryFile.ts'
import type { MemberListRecord } from '../../../src/main/sync/format/records.ts'
import { installSyncHost } from '../../../src/main/sync/host.ts'
import { openEpochKeys } from '../../../src/main/sync/members/epochKeys.ts'
import {
  addMember,
  attachPc,
  byPc,
  foundLibrary,
  newPerson,
  nextVersion,
} from '../../../src/main/sync/members/testTeam.ts'
import { syncLibrary } from '../../../src/main/sync/pass.ts'
import { ensureDeviceKeys } from '../../../src/main/sync/store/deviceKeys.ts'
import { saveChain, saveEpochKeys } from '../../../src/main/sync/store/records.ts'
import { insertSyncRow, updateSyncRow } from '../../../src/main/sync/store/syncRow.ts'
import { setChance, shareTime } from '../../support/ownWorld.ts'
import { type Done, doWork } from './work.ts'

export { libraryState, textsOf } from './state.ts'

export type SharedLibrary = {
  /** As the computers name it; 'local' is the personal one. */
  id: string
  file: LibraryFile
  /**
   * Oldest version first; the last one is in force.
   */
  chain: MemberListRecord[]
  /** The member that each computer belongs to, by device id. */
  members: Record<string, string>
}

/** Ana has two computers and shares her personal library between them; a team has two more people. */
export async function found(
  seed: number,
): Promise<{ pcs: DeviceKeys[]; libraries: SharedLibrary[] }> {
  // Has to be done before the first key is made or anything is signed below.
  await initSodium()
  setChance(seed)
  const [ana, dan, eva] = [newPerson(2), newPerson(), newPerson()]
  const libraries = ['local', 'team'].map((id): SharedLibrary => {
    const { lib, first } = foundLibrary(ana, id === 'local')
    const others =
      id === 'local' ? [] : [addMember(lib, dan, 'owner'), addMember(lib, eva, 'owner')]
    // Made in the name of Ana's first computer, it attaches her second one, and in the team it
    // also brings in Dan and Eva.
    const second = nextVersion(lib, first, byPc(ana.pcs[0]), [
      attachPc(lib, ana, ana.pcs[1]),
      ...others,
    ])
    const { libraryId, creator, personal } = lib
    const createdAt = new Date().toISOString()
    // Signed with Ana's own key, not with that of one of her computers.
    const file: LibraryFile = signValue(
      { format: FORMAT, kind: 'library', libraryId, createdAt, creator, minReader: 1, personal },
      ana.keys.signPrivateKey,
    )
    // Lists everybody's computers for both libraries, so an entry for Dan or Eva doesn't mean that
    // they are in the personal one; who is in it stands in `chain`.
    const members = Object.fromEntries(
      [ana, dan, eva].flatMap(({ memberId, pcs }) => pcs.map((pc) => [pc.deviceId, memberId])),
    )
    return { id, file, chain: [first.record, second.record], members }
  })
  // Ana's two come first, then Dan's and Eva's.
  return { pcs: [...ana.pcs, ...dan.pcs, ...eva.pcs], libraries }
}

/** Opens a computer's data folder, also after it was cut short. `roots` are its shared folders. */
export async function open(dataFolder: string, seed: number) {
  await initSodium()
  // The open database and the content key belong to the folder from before, so both have to go
  // before the folder changes.
  closeDb()
  forgetContentKey()
  setChance(seed)
  setDataFolder(dataFolder)
  initContentKey(testKeystore)
  installSyncHost({
    keystore: testKeystore,
    // Asked anew at each call, so a clock that is moved later is followed.
    now: () => new Date(),
    openFolder: (root) => new SharedFolder(root),
    takesPreReleases: () => false,
  })
  // Comes last, as `getDb` is to open the database in the folder set above, with its key in place.
  shareTime(getDb())
}

export function join(keys: DeviceKeys, libraries: readonly (SharedLibrary & { root: string })[]) {}

/**
 * Sets chance anew, so what is done here doesn't hang on how much of it earlier calls used up;
 * `doWork` gets the same seed.
 */
export function work(libraries: readonly string[], seed: number): Done {
  setChance(seed)
  return doWork(libraries, seed)
}

/**
 * One library at a time; what `syncLibrary` throws goes on to the caller.
 */
export async function pass(libraryId: string, seed: number) {
  setChance(seed)
  return syncLibrary(libraryId)
}
