/*
 * Checks the bodies that move a block or a prompt to another library, and types what comes back.
 */
import { z } from 'zod'
import type { Block, LibraryFields, ListedPrompt } from '../items.ts'
import { idString } from './items.ts'

export type PromptMoveResult = { prompt: ListedPrompt; movedBlocks: { id: string; name: string }[] }

export type MovedBlock = Block & LibraryFields

export const MoveBlockInputSchema = z.strictObject({
  libraryId: idString,
  folderId: idString.nullable().optional(),
  /** Comments and expected outputs stay behind, until the item comes back. */
  withoutRemarks: z.boolean().optional(),
})

/**
 * Spreads the block's fields, so a field added there applies here too. `includeBlocks` is refused
 * when a block is moved.
 */
export const MovePromptInputSchema = z.strictObject({
  ...MoveBlockInputSchema.shape,
  includeBlocks: z.boolean().optional(),
})
