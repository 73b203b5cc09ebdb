/** How a library begins to sync: its owner gives it an empty shared folder. */

import { randomUUID } from 'node:crypto'
import { type Library, PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import type { SyncStatus } from '../../../shared/schemas/sharing.ts'
import { getDb } from '../../storage/database.ts'
import { ensureIdentity } from '../../storage/identity.ts'
import { requireLibrary, setLibraryLocation } from '../../storage/libraries.ts'
import { withTransaction } from '../../storage/transactions.ts'
import { giveOwnIds } from '../changes/twice/ownIds.ts'
import { readCapped, writeToFolder } from '../folder/files.ts'
import { locationChanged } from '../folder/locations.ts'
import { assertOutsideLibraries, innerLibraries } from '../folder/otherLibraries.ts'
import type { SuppliedKit } from '../format/kits.ts'
import { LIBRARY_FILE, limits } from '../format/layout.ts'
import { recordFileBytes, recordPath } from '../format/records.ts'
import { type FolderLocation, LocationError } from '../host.ts'
import { deviceIsActive, findDevice } from '../members/record.ts'
import { ensureDeviceKeys, heldDeviceId } from '../store/deviceKeys.ts'
import { createLibraryRecord } from '../store/identity.ts'
import { readPersonPublic } from '../store/personKeys.ts'
import { loadChain } from '../store/records.ts'
import { getSyncRow } from '../store/syncRow.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { SyncError } from '../texts/syncError.ts'
import { statusAfterPass } from './afterwards.ts'
import { withFolderOf } from './folderOf.ts'
import { shareOwnName } from './memberActions.ts'
import { rememberPerson, requirePerson, withPerson } from './person.ts'
import { usableFolder } from './sharedLibrary.ts'

/**
 * Checks come first, then changes on this computer, then the folder, and the location last. As
 * long as the location isn't set the library counts as not shared, so after a failed write the
 * person can try again.
 */
export async function connectLibrary(
  libraryId: string,
  location: string,
  kit?: SuppliedKit,
): Promise<SyncStatus> {
  await withFolderOf(libraryId, async () => {
    const library = requireLibrary(getDb(), libraryId)
    if (library.location !== null) {
      throw new SyncError(409, SYNC_MESSAGES.alreadyShared, 'ALREADY_SHARED')
    }
    if (library.role !== 'owner') {
      throw new SyncError(403, SYNC_MESSAGES.notPrimary, 'NOT_PRIMARY')
    }
    const folder = await usableFolder(location)
    // Before keys, ids or records are made, so that a folder that can't be used changes nothing
    // here.
    await assertFree(folder)
    const need = library.kind === 'personal' ? 'personal-sync' : 'team-library'
    withTransaction(getDb(), () => ensureIdentity(need))
    // Has to come before the folder is written, as others could read the old ids from then on. A
    // second attempt finds the setting gone and does nothing.
    await giveOwnIds(libraryId)
    if (!hasOwnRecord(libraryId)) await makeFirstRecord(library, kit)
    await writeLibrary(folder, libraryId)
    setLibraryLocation(libraryId, location)
  })
  locationChanged()
  // The personal library's member list is as old as the person's keys.
  await shareOwnName([libraryId])
  // The library is connected by now, so a failing pass doesn't make this call fail: the status is
  // read without it.
  return statusAfterPass(libraryId)
}

/**
 * Looks for a library in the folder itself, then below it, then around it, since one must not lie
 * within another.
 */
async function assertFree(folder: FolderLocation) {
  // Anything but "missing" counts as taken, even a file that couldn't be read as a library.
  const found = await readCapped(folder, LIBRARY_FILE, limits.libraryBytes)
  if (found !== 'missing') throw folderTaken()
  const files = await folder.list('')
  if (innerLibraries(files.map(({ path }) => path)).length > 0) throw folderTaken()
  await assertOutsideLibraries(folder.root)
}

/**
 * The personal library's is made with the person's keys. One that names this computer by keys it no
 * longer has is of no use: nobody could write under it.
 */
function hasOwnRecord(libraryId: string): boolean {
  // The newest record decides. An empty chain has none, and the answer is then no.
  const head = loadChain(libraryId).at(-1)
  const deviceId = heldDeviceId()
  const me = head && deviceId ? findDevice(head, deviceId) : null
  // For a team's library this is false even if a chain is here, so each attempt to connect one
  // makes a first record.
  return libraryId === PERSONAL_LIBRARY_ID && me !== null && deviceIsActive(me.member, me.device)
}

async function makeFirstRecord({ id, kind, name }: Library, kit: SuppliedKit | undefined) {
  await withPerson(kit, (given) => {
    const person = requirePerson(given)
    const known = readPersonPublic()
    // A computer that already knows its person takes no other one's kit. This comes before
    // `rememberPerson`, so a wrong kit leaves nothing behind.
    if (known && known.personId !== person.personId) {
      throw new SyncError(403, SYNC_MESSAGES.wrongKit, 'WRONG_KIT')
    }
    if (kit) rememberPerson(person)
    const db = getDb()
    const personal = kind === 'personal'
    // The device's keys and the record that names them are stored together or not at all. The
    // personal library has the same id on every computer and needs a random one for syncing, while
    // a team's own id will do.
    withTransaction(db, () =>
      createLibraryRecord({
        db,
        libraryId: id,
        syncId: personal ? randomUUID() : id,
        person,
        device: ensureDeviceKeys(db),
        personal,
        name,
      }),
    )
  })
}

/** Its file last: that is what others take a folder for a library by. */
async function writeLibrary(location: FolderLocation, libraryId: string) {
  const folder = { location, writable: true }
  const chain = loadChain(libraryId)
  try {
    // "create" refuses to write over a file, so somebody who took the folder after `assertFree` is
    // noticed here.
    for (const record of chain) {
      await writeToFolder(folder, recordPath(record), recordFileBytes(record), 'create')
    }
    await location.write(LIBRARY_FILE, getSyncRow(libraryId)!.library_json!, 'create')
  } catch (error) {
    // Only a failure of the folder is tidied up after; other errors go on as they are. Failures
    // while removing are ignored, so the person hears of the first error.
    if (!(error instanceof LocationError)) throw error
    // So that the same folder can be chosen again.
    for (const record of chain) await location.remove(recordPath(record)).catch(() => {})
    throw error.code === 'exists' ? folderTaken() : error
  }
}

function folderTaken(): SyncError {
  return new SyncError(409, SYNC_MESSAGES.folderTaken, 'FOLDER_TAKEN')
}
