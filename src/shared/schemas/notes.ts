/*
 * Checks a note that is written or changed. A patch may leave the content out but not empty it.
 */
import { z } from 'zod'
import { optionalNullableString } from './items.ts'

export const NoteInputSchema = z.strictObject({
  content: z.string().min(1),
  author: optionalNullableString,
})
export type NoteInput = z.infer<typeof NoteInputSchema>

export const NotePatchSchema = NoteInputSchema.partial()
export type NotePatch = z.infer<typeof NotePatchSchema>
