import { z } from 'zod'

export const FolderInputSchema = z.strictObject({
  name: z.string().min(1),
  parentId: z.string().nullable(), // null: the top of the library
})
export type FolderInput = z.infer<typeof FolderInputSchema>

export const FolderPatchSchema = FolderInputSchema.partial()
export type FolderPatch = z.infer<typeof FolderPatchSchema>
