/*
 * Describes deleted items that can still be listed, and the request and result of removing them
 * for good.
 */
import { z } from 'zod'
import type { EntityType, SkillFields } from '../items.ts'
import { MAX_PURGED_AT_ONCE } from '../libraries.ts'
import { idString } from './items.ts'

export type RecentlyDeletedItem = {
  entityType: EntityType
  id: string
  libraryId: string
  name: string
  /** Only of a Skill. */
  skill?: SkillFields | null
  deletedAt: string
  deletedBy: string | null
  /** When it is removed for good. */
  purgeAt: string
}

/**
 * A purge may succeed in part: items that had to stay are listed with their reason, beside the
 * number of those removed.
 */
export type PurgeResult = {
  purged: number
  skipped: { entityType: EntityType; id: string; reason: 'owner-only' | 'still-sharing' }[]
}

export const PurgeDeletedInputSchema = z.strictObject({
  items: z
    .array(z.strictObject({ entityType: z.enum(['block', 'prompt']), id: idString }))
    .min(1)
    .max(MAX_PURGED_AT_ONCE),
})
