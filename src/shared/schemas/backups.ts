/*
 * Checks changes to the backup settings, and the requests to look into a backup or restore it.
 */
import { z } from 'zod'
import { KitSchema } from './kits.ts'
import { locationSchema } from './sharing.ts'

/**
 * Whatever is left out is simply absent from the patch, and an empty patch passes.
 */
export const BackupSettingsPatchSchema = z.strictObject({
  folder: locationSchema.optional(),
  createFolder: z.boolean().optional(),
  frequency: z.enum(['changes', 'daily', 'off']).optional(),
  keep: z.int().min(1).max(365).optional(),
})

export type BackupSettingsPatch = z.infer<typeof BackupSettingsPatchSchema>

/**
 * Spread into both schemas below, so that reading and restoring name a backup in the same way.
 */
const backupFile = { folder: locationSchema, fileName: z.string().min(1).max(300) }

export const BackupContentsSchema = z.strictObject({ ...backupFile, kit: KitSchema.optional() })

export type BackupContentsInput = z.infer<typeof BackupContentsSchema>

export const BackupRestoreSchema = z.strictObject({
  ...backupFile,
  libraryId: z.string().min(1).max(100),
  kit: KitSchema.optional(),
})

export type BackupRestoreInput = z.infer<typeof BackupRestoreSchema>
