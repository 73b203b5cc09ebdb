import { z } from 'zod'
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

export const LibraryRestoreSchema = z.strictObject({
  location: locationSchema,
  invite: inviteSchema.optional(),
  kit: KitSchema,
})

export const ApproveRequestSchema = z.strictObject({
  role: roleSchema.optional(),
  displayName: displayNameSchema.optional(),
  asMine: z.boolean().optional(),
  reinvite: z.boolean().optional(),
  /** The member who lost every computer, and whose identity moves to the asking one. */
  resetMember: z.string().min(1).max(100).optional(),
})

export const MemberPatchSchema = z.strictObject({
  role: roleSchema.optional(),
  displayName: displayNameSchema.optional(),
})

export const RevokeDevicesSchema = z.strictObject({
  deviceIds: z.array(deviceIdSchema).min(1).max(100),
  /** The ids are those of a copied computer whose person keeps the other copy. */
  asCopy: z.boolean().optional(),
})

export const SkipGapSchema = z.strictObject({ through: z.int().min(0) })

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
