import { z } from 'zod'
import { optionalNullableString, ratingSchema, tagsSchema } from './items.ts'

/** A null or missing folder is the top of the library. */
export const BlockInputSchema = z.strictObject({
  type: z.string().min(1),
  name: z.string().min(1),
  content: z.string(),
  tags: tagsSchema,
  folderId: optionalNullableString,
  rating: ratingSchema,
  favorite: z.boolean().optional(),
})
export type BlockInput = z.infer<typeof BlockInputSchema>

export const BlockPatchSchema = BlockInputSchema.partial()
export type BlockPatch = z.infer<typeof BlockPatchSchema>

/** Where the copy of a block or a prompt goes, and its name when it gets one of its own. */
export const CopyInputSchema = z.strictObject({
  folderId: z.string().nullable(),
  name: z.string().min(1).optional(),
})
/** `copies`: what is copied along, from each original's id to its copy's; the copy uses those. */
export const CopyAlongSchema = CopyInputSchema.extend({
  copies: z.record(z.string(), z.string()).optional(),
})
export type CopyInput = z.infer<typeof CopyAlongSchema>
