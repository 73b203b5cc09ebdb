import { z } from 'zod'
import type { EntityType } from '../items.ts'
import { MAX_CHANGED_AT_ONCE } from '../libraries.ts'
import { idString } from './items.ts'

/** What can be done with many blocks and prompts in one request. */
const ItemsChangeSchema = z.discriminatedUnion('type', [
  z.strictObject({
    type: z.literal('move'),
    /** Null: the top of the library. */
    folderId: idString.nullable(),
    /** Another library, into which prompts take the blocks along that they need there. */
    libraryId: idString.optional(),
    /** Comments and expected outputs stay behind, until the items come back. */
    withoutRemarks: z.boolean().optional(),
    /** Variables that are made in the other library too. */
    variableIds: z.array(idString).max(MAX_CHANGED_AT_ONCE).optional(),
  }),
  z.strictObject({ type: z.literal('archive') }),
  /** Out of the archive. */
  z.strictObject({ type: z.literal('unarchive') }),
  z.strictObject({
    type: z.literal('delete'),
    /** What has been taken out of the archive meanwhile is in use again, and stays. */
    onlyArchived: z.boolean().optional(),
  }),
  /** Out of what was recently deleted. */
  z.strictObject({ type: z.literal('undelete') }),
  z.strictObject({ type: z.literal('removeTag'), tag: z.string() }),
])
export type ItemsChange = z.infer<typeof ItemsChangeSchema>

const chosenItems = z
  .array(
    z.strictObject({
      entityType: z.enum(['block', 'prompt']),
      id: idString,
      /** Where the person saw it. What has gone to another library since is left alone. */
      libraryId: idString.optional(),
    }),
  )
  .min(1)
  .max(MAX_CHANGED_AT_ONCE)

export const ItemsChangeInputSchema = z.strictObject({
  items: chosenItems,
  change: ItemsChangeSchema,
})

export const MovePlanInputSchema = z.strictObject({ items: chosenItems, libraryId: idString })

/** What goes along with items into another library, with the blocks that follow them. */
export type MovePlan = {
  /** Why not all of them can go there. */
  refusal: string | null
  refusedIds: string[]
  comments: number
  outputs: number
  /** They fill the texts now, and the other library has none of these names. */
  variables: { id: string; name: string }[]
  /** What others of these names say there, so that the texts change; null: they ask each time. */
  otherValues: { name: string; value: string | null }[]
}

/** Why an item of the archive wasn't deleted. */
export const RESTORED_MEANWHILE = 'RESTORED_MEANWHILE'

export type ItemsChangeInput = z.infer<typeof ItemsChangeInputSchema>

/** The refused items, each with the reason; the others are done. */
export type ItemsChangeResult = {
  failed: { entityType: EntityType; id: string; message: string; code?: string }[]
}
