/** What one operation on a library works with. It is made under the library's lock, for that alone. */

import type { Library } from '../../../shared/items.ts'
import type { DeviceKeys } from '../format/ids.ts'
import { RECORD_DIR } from '../format/layout.ts'
import type { LibraryContext } from '../format/libraryFile.ts'
import type { MemberListRecord } from '../format/records.ts'
import type { FolderLocation } from '../host.ts'
import type { EpochKeys } from '../members/epochKeys.ts'
import type { MemberListOp } from '../members/operations.ts'
import type { SyncRow } from '../store/syncRow.ts'

export type PassContext = {
  /** The library's id here; 'local' is the personal library. */
  readonly libraryId: string
  /** Its id in the folder. */
  readonly syncId: string
  readonly library: Library
  readonly lib: LibraryContext
  readonly location: FolderLocation | null
  readonly device: DeviceKeys
  readonly now: () => Date
  /** Changed by `patchRow` alone: the table at once, this copy on commit. */
  row: SyncRow
  /** The member list's versions, oldest first. */
  chain: MemberListRecord[]
  keys: EpochKeys
  /** Whether the folder can be written to; the helpers that write ask it, so nobody else has to. */
  writable: boolean
  /** Whose kit was opened for this: where two lists disagree, who comes in follows the one that knows it. */
  kitOf: string | null
  /** Several lists follow on the newest one here, and people have to choose: nothing is signed until then. */
  isDisputed: boolean
}

/** What a pass has met, for the steps after it and for its caller. */
export type PassNotes = {
  /** Files that the cloud hasn't brought down yet. */
  notAvailable: Set<string>
  offline: boolean
  /** The folder had no space left for a file. */
  isFull: boolean
  /** More waits here than one pass writes, or the folder takes nothing. */
  hasMoreToSend: boolean
  /** Another library lies where this one's folder was. */
  isOtherLibrary: boolean
  /** The library was deleted for everyone, by the person of this name. */
  deletedBy: string | null
  /** Computers that ask to leave. */
  leaves: string[]
  /** Computers that asked to leave and have been taken off. */
  answeredLeaves: string[]
  /** The primary owner's own resets, to be signed here. */
  ownResets: MemberListOp[][]
}

/** While the cloud holds one back, nothing is signed: over an older version, that would make a fork. */
export function mayMissVersion({ notAvailable }: PassNotes): boolean {
  return notAvailable.values().some((path) => path.startsWith(`${RECORD_DIR}/`))
}

export type PassStep = (ctx: PassContext, notes: PassNotes) => Promise<void>
