/** The person's identity, made when something first needs it, and the first member list of a library. */

import { randomUUID } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { getProfile } from '../../storage/identity.ts'
import { getLibrary, requireLibrary } from '../../storage/libraries.ts'
import { setIdentitySetup } from '../../storage/syncHooks.ts'
import { onCommit } from '../../storage/transactions.ts'
import { signValue } from '../format/crypto.ts'
import {
  type DeviceKeys,
  devicePublic,
  FORMAT,
  identityPublic,
  type PersonKeys,
} from '../format/ids.ts'
import { newPersonKeys, wipePerson } from '../format/keys.ts'
import {
  kitFileName,
  makeRecoveryKit,
  openKit,
  RecoveryKitError,
  type SuppliedKit,
} from '../format/kits.ts'
import { type LibraryContext, type LibraryFile, libraryContext } from '../format/libraryFile.ts'
import { makeCertificate } from '../format/proofs.ts'
import type { LibraryRecordSettings } from '../format/records.ts'
import { deviceEntry } from '../members/applyOps.ts'
import { buildVersion } from '../members/buildVersion.ts'
import { identityEntry } from '../members/record.ts'
import { ensureDeviceKeys } from './deviceKeys.ts'
import { setPendingKit } from './pendingKit.ts'
import {
  checkedPersonPublic,
  loadPersonKeys,
  readPersonPublic,
  savePersonKeys,
  writePersonPublic,
} from './personKeys.ts'
import { saveChain, saveEpochKeys } from './records.ts'
import {
  deleteSyncState,
  getSyncRow,
  insertSyncRow,
  listSyncRows,
  type SyncRow,
  updateSyncRow,
} from './syncRow.ts'

type NewLibrary = {
  db: DatabaseSync
  /** The library's id here. */
  libraryId: string
  /** Its id in the shared folder. */
  syncId: string
  person: PersonKeys
  device: DeviceKeys
  personal: boolean
  name: string
  now?: Date
}

/**
 * Makes the library file and the first version of the member list, with this person and this
 * computer alone, in place of all that was known of the library's sync. Nothing is written to a
 * folder. Runs in the caller's transaction.
 */
export function createLibraryRecord(input: NewLibrary): {
  libraryFile: LibraryFile
  lib: LibraryContext
} {
  const { db, libraryId, syncId, person, device, personal, now = new Date() } = input
  const { personId, signingPublicKey } = identityPublic(person)
  const libraryFile: LibraryFile = signValue(
    {
      format: FORMAT,
      kind: 'library',
      libraryId: syncId,
      createdAt: now.toISOString(),
      creator: { personId, signingPublicKey },
      minReader: 1,
      personal,
    },
    person.signPrivateKey,
  )
  const lib = libraryContext(libraryFile)
  const memberId = randomUUID()
  const pc = devicePublic(device)
  const certificate = makeCertificate(person, pc, syncId, now)
  const { version, epochKeys } = buildVersion({
    lib,
    prev: null,
    signer: { kind: 'device', deviceId: device.deviceId, signPrivateKey: device.signPrivateKey },
    primaryOwner: memberId,
    approvingDevice: device.deviceId,
    members: [
      {
        memberId,
        role: 'owner',
        addedIn: 1,
        removedIn: null,
        identity: identityEntry(identityPublic(person), 1),
        formerIdentities: [],
        devices: [deviceEntry(pc, 1, { certificate, voucher: null })],
      },
    ],
    epochKeys: new Map(),
    seen: new Map(),
    private: {
      libraryName: input.name.toWellFormed(),
      displayNames: { [memberId]: getProfile().displayName.toWellFormed() },
      settings: recordSettingsFromLibrary(libraryId, db),
    },
    now,
  })

  deleteSyncState(libraryId, syncId, db)
  insertSyncRow(libraryId, syncId, libraryFile, db)
  saveChain(libraryId, [version], [], new Map(), db)
  saveEpochKeys(libraryId, epochKeys, db)
  updateSyncRow(libraryId, { member_id: memberId }, db)
  return { libraryFile, lib }
}

function recordSettingsFromLibrary(libraryId: string, db: DatabaseSync): LibraryRecordSettings {
  const { aiAppAccess, attachmentMaxBytes, aiAppChangesPerHour } = requireLibrary(
    db,
    libraryId,
  ).settings
  return {
    aiAppAccess,
    attachmentMaxBytes,
    aiRunsPerPersonPerHour: null,
    roleDefaults: { invite: 'editor' },
    aiAppChangesPerHour,
  }
}

/** Before the database opens: from then on, whatever first needs an identity makes one. */
export function installSyncIdentitySetup() {
  setIdentitySetup({ create: (_need, db) => createIdentity(db), hasPerson })
}

/** Keys of a person who has them elsewhere are never made here, as long as that may be so. */
function hasPerson(db: DatabaseSync, askedAnew?: string): boolean {
  const mayBeLetIn = ({
    library_id: libraryId,
    head_version: head,
    pending_request: pending,
    member_id: member,
  }: SyncRow) => libraryId !== askedAnew && (head === 0 || pending !== null || member !== null)
  return readPersonPublic() !== null || listSyncRows(db).some(mayBeLetIn)
}

/** Fails unless the kit opens, and holds the keys of this computer's person. */
export function assertKitIsThisPersons(kit: SuppliedKit) {
  const person = openKit(kit)
  wipePerson(person)
  if (person.personId !== checkedPersonPublic()?.personId) {
    throw new RecoveryKitError(
      'That kit isn’t for the keys on this computer. Choose the file you saved from this computer, or make a new kit.',
    )
  }
}

function createIdentity(db: DatabaseSync) {
  const device = ensureDeviceKeys(db)
  // Keys that lie here without a recorded identity may be the only copy of the person's.
  const person = loadPersonKeys() ?? newPersonKeys()
  try {
    const { displayName } = getProfile()
    const { file, code } = makeRecoveryKit(person, displayName)
    const library = getLibrary(PERSONAL_LIBRARY_ID, db)
    if (library && !getSyncRow(PERSONAL_LIBRARY_ID, db)) {
      createLibraryRecord({
        db,
        libraryId: PERSONAL_LIBRARY_ID,
        syncId: randomUUID(),
        person,
        device,
        personal: true,
        name: 'Personal',
      })
    }
    writePersonPublic(identityPublic(person), displayName)
    savePersonKeys(person)
    const createdAt = new Date().toISOString()
    const kit = { fileName: kitFileName(displayName), file, code, createdAt }
    onCommit(() => setPendingKit(kit))
  } finally {
    wipePerson(person)
  }
}
