import { z } from 'zod'
import { idString } from './items.ts'

/** What a file holds is the business of its reader. */
const fileContentSchema = z.record(z.string(), z.unknown())

/** A missing library is the personal one. */
const importOptions = {
  mode: z.enum(['replace', 'merge']),
  libraryId: idString.optional(),
}

export const WorkspaceImportBodySchema = z.strictObject({
  bundle: fileContentSchema,
  ...importOptions,
})
/** The options of an import whose body is the file itself. */
export const WorkspaceImportQuerySchema = z.strictObject(importOptions)

export const PackFileBodySchema = z.strictObject({ bundle: fileContentSchema })
