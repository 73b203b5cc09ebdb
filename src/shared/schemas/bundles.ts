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

/** What an import stored, and what it had to leave out. */
export type ImportSummary = {
  mode: 'replace' | 'merge'
  folders: number
  blocks: number
  blockVersions: number
  prompts: number
  promptVersions: number
  skillFiles: number
  variables: number
  notes: number
  expectedOutputs: number
  attachments: number
  /** Files that were named but not in the bundle. */
  attachmentsMissing: number
  /** Left out, since their names are taken. */
  variablesSkipped: number
  aiRuns: number
  /** In a team library: references to blocks that the bundle doesn't hold. */
  blockRefsDropped: number
}
