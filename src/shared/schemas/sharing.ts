import { z } from 'zod'
import type { LibraryRole } from '../items.ts'
import { KitSchema } from './kits.ts'

export const locationSchema = z.string().min(1).max(1000)
const inviteSchema = z.string().min(1).max(500)
const roleSchema = z.enum(['owner', 'editor', 'reader'])
const displayNameSchema = z.string().trim().min(1).max(200)
const deviceIdSchema = z.string().regex(/^[0-9a-f]{32}$/)

export const LibraryConnectSchema = z.strictObject({
  location: locationSchema,
  kit: KitSchema.optional(),
  createFolder: z.boolean().optional(),
})

export const LibraryFolderSchema = z.strictObject({ location: locationSchema })

export const LibraryJoinSchema = z.strictObject({
  location: locationSchema,
  invite: inviteSchema.optional(),
  alreadyMember: z.boolean(),
  kit: KitSchema.optional(),
  /** Asks the primary owner for a new identity. */
  lostEveryPc: z.boolean().optional(),
  /** What the person is called in the library; only its computers can read it. */
  name: z.string().trim().min(1).max(80).optional(),
})

export type LibraryJoinInput = z.infer<typeof LibraryJoinSchema>

export const LibraryRestoreSchema = z.strictObject({
  location: locationSchema,
  invite: inviteSchema.optional(),
  kit: KitSchema,
})

export type LibraryRestoreInput = z.infer<typeof LibraryRestoreSchema>

export const ApproveRequestSchema = z.strictObject({
  role: roleSchema.optional(),
  displayName: displayNameSchema.optional(),
  asMine: z.boolean().optional(),
  reinvite: z.boolean().optional(),
  /** The member who lost every computer, and whose identity moves to the asking one. */
  resetMember: z.string().min(1).max(100).optional(),
})

export type ApproveOptions = z.infer<typeof ApproveRequestSchema>

export const MemberPatchSchema = z.strictObject({
  role: roleSchema.optional(),
  displayName: displayNameSchema.optional(),
})

export const RevokeDevicesSchema = z.strictObject({
  deviceIds: z.array(deviceIdSchema).min(1).max(100),
  /** The ids are those of a copied computer whose person keeps the other copy. */
  asCopy: z.boolean().optional(),
  /** Those that their person knows, of the ones that were asked about. */
  known: z.array(deviceIdSchema).max(100).optional(),
})

export const SkipGapSchema = z.strictObject({ through: z.int().min(0) })
/** `named` is the detail of the notice. */
export const TakeLeftOutSchema = z.strictObject({ named: z.string() })

export const HandApprovingSchema = z.strictObject({ deviceId: z.string().min(1).max(200) })
export const TakeApprovingSchema = z.strictObject({ kit: KitSchema })

export type SyncIssue = {
  code: string
  key: string
  message: string
  detail: string | null
  since: string
}

export type SyncStatus = {
  libraryId: string
  state: 'synced' | 'syncing' | 'attention' | 'offline'
  /** This computer belongs to an active member. */
  member: boolean
  primary: boolean
  approving: boolean
  approvingPc: string | null
  waitingForApproval: boolean
  approvalCode: string | null
  pc: string | null
  headVersion: number
  issues: SyncIssue[]
}

/** What the person compares or passes on after asking to join: `pc` is this computer's label. */
export type JoinAnswer = { libraryId: string; approvalCode: string; pc: string }

/** `approved`: this computer was taken in at once. */
export type RestoreAnswer = JoinAnswer & { approved: boolean }

export type LibraryMember = {
  memberId: string
  name: string
  role: LibraryRole
  primary: boolean
  removed: boolean
  devices: MemberDevice[]
  /** A lost computer still holds this member's keys, and they haven't been replaced yet. */
  keysRetired: boolean
}

export type MemberDevice = {
  deviceId: string
  approvalCode: string
  name: string
  /** Its label: the beginning of its approval code, and its name. */
  pc: string
  /** Proven to be this member's. */
  certified: boolean
  revoked: boolean
  thisDevice: boolean
  approving: boolean
  /** It runs an older version of the application than this one. */
  olderApp: boolean
}

/** One of several lists of who is in a library, of which people choose the one to follow. */
export type MemberListSide = {
  id: string
  /** The labels of the computers that were removed there. */
  removed: string[]
  /** The one that approves changes there. */
  approvingPc: string | null
  isFollowed: boolean
  /** There, the library was deleted for everyone. */
  isDeleted: boolean
}

/** A computer that a thief may have let in. `note`: how to tell it from others of its name; null for none. */
export type DoubtfulPc = { deviceId: string; pc: string; note: string | null }

/** How a request was judged; "new-kit" is a member's reset from a computer that is in already. */
export type RequestOutcome =
  | 'invalid'
  | 'left'
  | 'leave'
  | 'already-approved'
  | 'attach'
  | 'waiting-for-voucher'
  | 'reset'
  | 'new-kit'
  | 'new-member'

/** A computer that asks for something, as the person who answers sees it. */
export type RequestView = {
  deviceId: string
  approvalCode: string
  pc: string
  kind: 'join' | 'identity-reset' | 'leave'
  outcome: RequestOutcome
  /** What the person calls themselves; null where they didn't say, or not to this computer. */
  givenName: string | null
  /** Of the person who is asked, as far as keys can tell. */
  isOwn: boolean
  memberId: string | null
  memberName: string | null
  /** Somebody else's recovery kit has let it ask, and a newer one of theirs waits for its answer, too. */
  hasNewKit: boolean
}

export type Author = { name: string; verified: boolean; thisDevice: boolean; pc: string }

/** Who is behind the device ids that items carry. */
export type AuthorDirectory = {
  thisDevice: Author & { deviceId: string }
  /** By library id, then by device id. */
  libraries: Record<string, Record<string, Author>>
  resets: {
    libraryId: string
    memberId: string
    name: string
    at: string
    deviceIds: string[]
  }[]
}

export type Raters = { names: string[]; you: boolean }
