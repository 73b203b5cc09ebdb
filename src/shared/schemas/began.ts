import { z } from 'zod'

/**
 * What the writer of a change began from: for each field, the value that it had when the writer
 * last read it. A value is compared, never stored, so it may be any; it may also stand for a single
 * part of a field (`skill.license`), as a refusal names it. `libraryId`: where the item was.
 */
const BeganSchema = z.looseObject({
  libraryId: z.string().optional(),
  /** From-code alone: the words of the prompt's own blocks, by their ids. */
  blocks: z.record(z.string(), z.looseObject({})).optional(),
})
export type Began = z.infer<typeof BeganSchema>

/** A change as it is sent: who doesn't say what it began from replaces whatever is there. */
export type Begun<Patch> = Patch & { began?: Began }

/** Only for the bodies of routes: AI tools are made of the patches themselves. */
export function withBegan<
  Shape extends z.core.$ZodLooseShape,
  Config extends z.core.$ZodObjectConfig,
>(patch: z.ZodObject<Shape, Config>) {
  return patch.extend({ began: BeganSchema.optional() })
}
