/*
 * Describes the list of libraries with their sync state, and checks the bodies that make or change
 * a library or the person's profile. A new library and a renamed one share one rule for the name.
 */
import { z } from 'zod'
import type { Library } from '../items.ts'
import type { SyncStatus } from './sharing.ts'

export type LibraryOverviewEntry = {
  library: Library
  /** Null while the library is kept on this computer only. */
  sync: SyncStatus | null
  /** Grows with every change that arrives from another computer. */
  changes: number
  primaryOwnerName: string | null
}

export type LibrariesOverview = { libraries: LibraryOverviewEntry[] }

/**
 * Trimming comes first, so a name of blanks becomes empty and is refused, and the 120 characters
 * are counted without the outer blanks.
 */
const libraryNameSchema = z.string().trim().min(1).max(120)

export const LibraryInputSchema = z.strictObject({ name: libraryNameSchema })

export type LibraryInput = z.infer<typeof LibraryInputSchema>

/**
 * Null is accepted for the hourly limit only; elsewhere a field is either left out or given a
 * value.
 */
export const LibraryPatchSchema = z.strictObject({
  name: libraryNameSchema.optional(),
  settings: z
    .strictObject({
      aiAppAccess: z.enum(['full', 'read-only', 'off']).optional(),
      attachmentMaxBytes: z.int().min(1).optional(),
      aiAppChangesPerHour: z.int().min(1).nullable().optional(), // null: no limit
    })
    .optional(),
})

export type LibraryPatch = z.infer<typeof LibraryPatchSchema>

export const ProfilePatchSchema = z.strictObject({
  displayName: z.string().max(200).optional(),
  deviceName: z.string().max(200).optional(),
})
