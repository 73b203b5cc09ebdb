import { z } from 'zod'
import { idString } from './items.ts'

export const FOLDER_NOT_EMPTY_MESSAGE = 'Folder is not empty — move or delete its contents first'

export const FolderInputSchema = z.strictObject({
  name: z.string().min(1),
  parentId: z.string().nullable(), // null: the top of the library
})
export type FolderInput = z.infer<typeof FolderInputSchema>

export const FolderPatchSchema = FolderInputSchema.partial()
export type FolderPatch = z.infer<typeof FolderPatchSchema>

/** The ids of what lies in a folder, at any depth. */
const FolderContentsSchema = z.strictObject({
  folders: z.array(idString),
  blocks: z.array(idString),
  prompts: z.array(idString),
})
export type FolderContents = z.infer<typeof FolderContentsSchema>

/** What the person was asked about: nothing else goes with the folder. */
export const FolderDeletionSchema = z.strictObject({ contents: FolderContentsSchema }).optional()
