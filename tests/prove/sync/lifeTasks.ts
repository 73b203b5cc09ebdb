/** What a computer does in the life of a team, when it is told to. */

import { cpSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setDataFolder } from '../../../src/main/dataFolder.ts'
import { createBlock, getBlocks, updateBlock } from '../../../src/main/library/blocks/blocks.ts'
import { removeLibraryFromThisPc } from '../../../src/main/library/removeLibrary.ts'
import { addPack } from '../../../src/main/packs/packs.ts'
import { closeDb, getDb } from '../../../src/main/storage/database.ts'
import { forgetContentKey, initContentKey } from '../../../src/main/storage/encryption.ts'
import { updateProfile } from '../../../src/main/storage/identity.ts'
import { createLibrary, getLibrary } from '../../../src/main/storage/libraries.ts'
import { updateSettings } from '../../../src/main/storage/settings.ts'
import { openTestLibrary, testKeystore } from '../../../src/main/storage/testLibrary.ts'
import { getSyncStatus } from '../../../src/main/sync/answers/syncStatus.ts'
import { connectLibrary } from '../../../src/main/sync/flows/connect.ts'
import {
  chooseFolderAgain,
  putInNewFolder,
  resyncLibrary,
} from '../../../src/main/sync/flows/folders.ts'
import { inviteLine } from '../../../src/main/sync/flows/invite.ts'
import { joinLibrary } from '../../../src/main/sync/flows/join.ts'
import {
  makeNewRecoveryKit,
  takeApprovingRoleWithKit,
  unconfirmedKit,
} from '../../../src/main/sync/flows/kits.ts'
import { stopSyncingHere } from '../../../src/main/sync/flows/leave.ts'
import { chooseList, listsToChoose } from '../../../src/main/sync/flows/lists.ts'
import {
  handApprovingRole,
  removeMember,
  revokeDevices,
  setMemberRole,
  transferPrimary,
} from '../../../src/main/sync/flows/memberActions.ts'
import { rejoinWithNewKeys } from '../../../src/main/sync/flows/rejoin.ts'
import {
  approveRequest,
  declineRequest,
  vouchForDevice,
} from '../../../src/main/sync/flows/requests.ts'
import { restoreFromRecoveryKit } from '../../../src/main/sync/flows/restore.ts'
import { SharedFolder } from '../../../src/main/sync/folder/sharedFolder.ts'
import { initSodium } from '../../../src/main/sync/format/crypto.ts'
import type { MemberEntry } from '../../../src/main/sync/format/records.ts'
import { installSyncHost } from '../../../src/main/sync/host.ts'
import { approvingDeviceOf, identityRetired } from '../../../src/main/sync/members/record.ts'
import { syncLibrary } from '../../../src/main/sync/pass.ts'
import { loadDeviceKeys } from '../../../src/main/sync/store/deviceKeys.ts'
import { installSyncIdentitySetup } from '../../../src/main/sync/store/identity.ts'
import { takePendingKit } from '../../../src/main/sync/store/pendingKit.ts'
import { loadChain, loadEpochKeys } from '../../../src/main/sync/store/records.ts'
import { AppError } from '../../../src/shared/errors.ts'
import { setChance, shareTime } from '../../support/ownWorld.ts'
import { Random } from '../../support/random.ts'
import { setTrouble, type Trouble, troubled } from './trouble.ts'

export { confirmRecoveryKit } from '../../../src/main/storage/identity.ts'
export { libraryState, textsOf } from './state.ts'

/** A new computer. Gives its data folder. */
export async function begin(displayName: string, seed: number): Promise<string> {
  // Has to come before the new folder is opened, as it closes the database of the computer before.
  await settle(seed)
  // The empty `after` drops whatever cleaning up would be registered there, so the folder outlives
  // this call and can be opened again or copied.
  const folder = openTestLibrary({ after: () => {} })
  updateProfile({ displayName })
  shareTime(getDb())
  return folder
}

/** A computer with a copy of another one's disk, on which the library lies in `root`. */
export async function copy(disk: string, root: string, seed: number): Promise<string> {
  await settle(seed)
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-'))
  // The `-shm` file is only SQLite's index of the write-ahead log and is built anew. The log
  // itself must come along, as it may hold changes that aren't in the main file yet.
  cpSync(disk, folder, { recursive: true, filter: (path) => !path.endsWith('-shm') })
  open(folder)
  // The copied rows still name the other computer's folder. Libraries without a folder stay
  // without one.
  getDb().prepare('UPDATE libraries SET location = ? WHERE location IS NOT NULL').run(root)
  return folder
}

/** On again after it went off. */
export async function reopen(folder: string, seed: number) {
  await settle(seed)
  open(folder)
}

/**
 * Ends what the process still holds of the last computer, then sets up the host for the next. The
 * database and the content key have to go before another folder is opened, or they would be
 * carried over into it.
 */
async function settle(seed: number) {
  await initSodium()
  closeDb()
  forgetContentKey()
  setChance(seed)
  installSyncHost({
    keystore: testKeystore,
    now: () => new Date(),
    // Every folder is opened through `troubled`, which is how the trouble set in `flow` gets at
    // the files.
    openFolder: (root) => troubled(new SharedFolder(root, { restMs: 0 })),
    takesPreReleases: () => false,
    copyDeleted: async () => {},
  })
  installSyncIdentitySetup()
  // Drops a kit that nobody had taken yet, as when the power goes. `kit` then has to ask for the
  // unconfirmed one.
  takePendingKit()
}

/**
 * The data folder is set first, because the content key and the database are those of that folder.
 */
function open(folder: string) {
  setDataFolder(folder)
  initContentKey(testKeystore)
  shareTime(getDb())
}

/**
 * What `flow` can call by name. `satisfies` keeps the parameters of each one, so that `Flows` can
 * tell them to callers. Where only part of an answer is of use, or none, a small function cuts it
 * down.
 */
const FLOWS = {
  createLibrary: (name: string) => createLibrary({ name }).id,
  connectLibrary,
  inviteLine,
  joinLibrary,
  restoreFromRecoveryKit,
  // Waits for the approval but gives no answer back.
  approveRequest: async (...args: Parameters<typeof approveRequest>) => {
    await approveRequest(...args)
  },
  declineRequest,
  vouchForDevice,
  setMemberRole,
  transferPrimary,
  handApprovingRole,
  removeMember,
  revokeDevices,
  takeApprovingRoleWithKit,
  makeNewRecoveryKit,
  rejoinWithNewKeys,
  resyncLibrary,
  chooseSameList,
  putInNewFolder,
  chooseFolderAgain,
  stopSyncingHere,
  removeLibraryFromThisPc,
  syncLibrary,
  addPack,
} satisfies Record<string, (...args: never[]) => unknown>

export type Flows = typeof FLOWS

/** People have talked to each other before they choose. */
async function chooseSameList(libraryId: string) {
  const ids = listsToChoose(libraryId).map(({ id }) => id)
  // All sort the same ids and take the first, so they agree without a word: from 'b' and 'a' each
  // chooses 'a'.
  await chooseList(libraryId, ids.sort()[0])
}

/** A refusal is an answer; anything else that fails is a fault. */
export async function flow(
  seed: number,
  name: keyof Flows,
  args: readonly unknown[],
  trouble: Trouble,
): Promise<{ answer?: unknown; refusal?: string }> {
  // Set for each flow, so that its chance doesn't depend on what ran before it.
  setChance(seed)
  setTrouble(trouble)
  try {
    // The cast gives up the checking of arguments, so callers have to keep to the parameters in
    // `Flows`.
    return { answer: await (FLOWS[name] as (...args: unknown[]) => unknown)(...args) }
  } catch (error) {
    if (!(error instanceof AppError)) throw error
    return { refusal: error.message }
  } finally {
    // Trouble lasts for one flow only, also when that flow throws.
    setTrouble({})
  }
}

/**
 * Null as long as the computer has no keys.
 */
export function deviceId(): string | null {
  return loadDeviceKeys()?.deviceId ?? null
}

/** The kit that the person is asked to save. */
export async function kit() {
  // A kit still in memory comes first. After a restart there is none, and the one that was never
  // confirmed takes its place.
  return takePendingKit() ?? (await unconfirmedKit())
}

/** Writes or changes a block, at times also a setting. Gives the text, or null where this computer may not. */
export function write(libraryId: string, text: string, seed: number): string | null {
  setChance(seed)
  const random = new Random(seed)
  if (!getLibrary(libraryId)) return null
  // The setting changes before the block is tried, so it stays changed even where the block is
  // refused.
  if (random.chance(0.2)) updateSettings({ theme: random.pick(['light', 'dark', 'system']) })
  const blocks = getBlocks([libraryId])
  try {
    // An empty library always gets a new block, as there is none to change; otherwise it is one or
    // the other, half and half.
    if (blocks.length === 0 || random.chance(0.5)) {
      // Name and content are both the text. A later change touches only the content, so the name
      // stays.
      createBlock({ type: 'Task', name: text, content: text }, libraryId)
    } else updateBlock(random.pick(blocks).id, { content: text }, libraryId)
    return text
  } catch (error) {
    if (!(error instanceof AppError)) throw error
    return null
  }
}

/** The names of a pack's blocks that are there more than once as the pack brought them. */
export function twins(): string[] {
  // Equal times mean that nobody has changed the block since it was made. Two untouched blocks of
  // one name in folders give that name; if one of them was edited, only one is left to count and
  // the name isn't given.
  return getDb()
    .prepare(`
      SELECT name FROM blocks WHERE workspace_id = 'local' AND deleted_at IS NULL
        AND updated_at = created_at AND folder_id IS NOT NULL
      GROUP BY name HAVING count(*) > 1`)
    .all()
    .map(({ name }) => String(name))
}

/** How this computer stands in a library; null where it doesn't have it. */
export function standing(libraryId: string) {
  const library = getLibrary(libraryId)
  if (!library) return null
  // Undefined while no member list has been read, and `head` in the answer is then undefined too.
  const head = loadChain(libraryId).at(-1)
  return {
    deviceId: deviceId(),
    location: library.location,
    role: library.role,
    status: getSyncStatus(libraryId),
    epochs: [...loadEpochKeys(libraryId).keys()],
    head: head && {
      version: head.version,
      epoch: head.keyring.epoch,
      primaryOwner: head.primaryOwner,
      approving: approvingDeviceOf(head),
      members: head.members.map((member) => describe(member)),
    },
  }
}

/**
 * Boils a member down to plain values that can be compared. `devices` lists all computers there
 * ever were in the entry, `active` only those that still count: a removed member with two
 * computers has two in `devices` and none in `active`.
 */
function describe(member: MemberEntry) {
  const { memberId, role, removedIn, devices, identity } = member
  return {
    memberId,
    role,
    removed: removedIn !== null,
    /** Null while a lost computer has them too. */
    keys: identityRetired(member) ? null : identity.personId,
    devices: devices.map(({ deviceId }) => deviceId),
    active: devices
      .filter(({ revokedIn }) => removedIn === null && revokedIn === null)
      .map(({ deviceId }) => deviceId),
  }
}

/**
 * Without the null, which stands for a computer that doesn't have the library.
 */
export type Standing = NonNullable<ReturnType<typeof standing>>
