/*
 * Makes up shared libraries in memory and then writes one computer's part of them straight into
 * its storage, without going through a join. `foundLibraries` gives the device keys and, for each
 * library, its signed file and its member list chain. `joinLibraries` takes one of those devices
 * with the libraries it belongs to, and stores keys, folder, sync row, chain and epoch keys. All
 * computers need the result of the same founding, because each of them finds its own device in the
 * newest record of the chain.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { getDb } from '../../../src/main/storage/database.ts'
import { adoptTeamLibrary } from '../../../src/main/storage/libraries.ts'
import { signValue } from '../../../src/main/sync/format/crypto.ts'
import { type DeviceKeys, FORMAT } from '../../../src/main/sync/format/ids.ts'
import { encodeKeys } from '../../../src/main/sync/format/keys.ts'
import type { LibraryContext, LibraryFile } from '../../../src/main/sync/format/libraryFile.ts'
import type { MemberListRecord } from '../../../src/main/sync/format/records.ts'
import { syncHost } from '../../../src/main/sync/host.ts'
import { openEpochKeys } from '../../../src/main/sync/members/epochKeys.ts'
import { findDevice } from '../../../src/main/sync/members/record.ts'
import {
  addMember,
  attachPc,
  byPc,
  foundLibrary,
  newPerson,
  nextVersion,
  type TestPerson,
} from '../../../src/main/sync/members/testTeam.ts'
import { ensureDeviceKeys } from '../../../src/main/sync/store/deviceKeys.ts'
import { saveChain, saveEpochKeys } from '../../../src/main/sync/store/records.ts'
import { insertSyncRow, updateSyncRow } from '../../../src/main/sync/store/syncRow.ts'

/**
 * What is the same on every computer that shares the library; only the folder differs, which
 * `joinLibraries` takes as `root`.
 */
type SharedLibrary = {
  /** As each computer names it; 'local' is the personal one. */
  id: string
  file: LibraryFile
  /**
   * Oldest first: `joinLibraries` takes the last one as the list that counts.
   */
  chain: MemberListRecord[]
}

/** Ana shares her personal library with her second computer, and another one with Dan, Eva and Gus, who reads. */
export function foundLibraries(): { pcs: DeviceKeys[]; libraries: SharedLibrary[] } {
  // Ana has to be made with two computers, since `share` attaches `pcs[1]` of the owner. Her
  // devices also come first in `pcs`.
  const [ana, dan, eva, gus] = [newPerson(2), newPerson(), newPerson(), newPerson()]
  return {
    pcs: [ana, dan, eva, gus].flatMap((person) => person.pcs),
    libraries: [share('local', ana, []), share('team', ana, [dan, eva], [gus])],
  }
}

/**
 * Gives a chain of two records: the founding one, and a single next version in which everybody
 * comes in at once. For 'team' that second one attaches Ana's other computer and adds Dan and Eva
 * as owners and Gus as a reader.
 */
function share(
  id: string,
  owner: TestPerson,
  others: TestPerson[],
  readers: TestPerson[] = [],
): SharedLibrary {
  const { lib, first } = foundLibrary(owner, id === 'local')
  const { record } = nextVersion(lib, first, byPc(owner.pcs[0]), [
    attachPc(lib, owner, owner.pcs[1]),
    ...others.map((person) => addMember(lib, person, 'owner')),
    ...readers.map((person) => addMember(lib, person, 'reader')),
  ])
  return { id, file: libraryFile(lib, owner), chain: [first.record, record] }
}

/**
 * The signature covers `createdAt` too, so a second call gives another file for the same library.
 * Make it once and hand it around.
 */
export function libraryFile(lib: LibraryContext, owner: TestPerson): LibraryFile {
  const createdAt = new Date().toISOString()
  return signValue(
    { format: FORMAT, kind: 'library', createdAt, minReader: 1, ...lib },
    owner.keys.signPrivateKey,
  )
}

/** Makes a new data folder that of a member's computer. `root` is its copy of a shared folder. */
export function joinLibraries(
  dataFolder: string,
  keys: DeviceKeys,
  libraries: readonly (SharedLibrary & { root: string })[],
) {
  // A sync host must be installed by now, because its keystore wraps the keys.
  const db = getDb()
  const wrapped = syncHost().keystore.wrap(JSON.stringify(encodeKeys(keys)))
  writeFileSync(join(dataFolder, 'device-keys.enc'), wrapped)
  ensureDeviceKeys(db)
  for (const { id, file, chain, root } of libraries) {
    // The chain may not be empty, and the device must be in its last record: `findDevice` is taken
    // to succeed below.
    const head = chain.at(-1)!
    if (id !== 'local') adoptTeamLibrary(id, id, root)
    // This also gives the personal library its folder, as that one isn't adopted above.
    db.prepare("UPDATE libraries SET location = ?, role = 'owner' WHERE id = ?").run(root, id)
    insertSyncRow(id, file.libraryId, file)
    saveChain(id, chain)
    saveEpochKeys(id, openEpochKeys(head, keys.deviceId, keys)!)
    updateSyncRow(id, { member_id: findDevice(head, keys.deviceId)!.member.memberId })
  }
}
