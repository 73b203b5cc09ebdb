/*
 * Describes the requests that clients may send about variables, search, the app lock, libraries,
 * moves, purges and the profile. The object schemas are strict, so a misspelt key is refused
 * instead of being silently dropped. Types inferred from some of the schemas keep the checked
 * shape and the typed shape in step. The schemas judge form only: whether an id exists or a
 * password is right has to be settled by the code that uses the parsed value.
 */
import { z } from 'zod'
import { MAX_PURGED_AT_ONCE } from '../libraries.ts'
import { idString, PromptItemKindSchema, SaveModeSchema } from './items.ts'
import { queryBoolean, queryList, queryNumber } from './queries.ts'
import { recordOf } from './record.ts'
import { variableNameSchema } from './variables.ts'

/** Answers to ask-each-time variables, by variable name. */
export const ResolveValuesSchema = z.strictObject({
  values: recordOf(z.string()).optional(),
  useDefaults: z.boolean().optional(),
})

/** Answers to remember. */
export const RuntimeHistoryInputSchema = z.strictObject({
  entries: z.array(z.strictObject({ name: variableNameSchema, value: z.string() })).max(200),
})

const searchEntityTypeSchema = z.enum(['block', 'prompt', 'variable'])

/**
 * An empty query passes, and no default page size is set here. A `limit` of 0 or 201 is refused,
 * not moved into the range of 1 to 200.
 */
export const SearchQuerySchema = z.strictObject({
  query: z.string().optional(),
  entityType: queryList(searchEntityTypeSchema).optional(),
  type: z.string().optional(),
  promptType: z.string().optional(),
  category: z.string().optional(),
  kind: queryList(PromptItemKindSchema).optional(),
  tags: queryList(z.string()).optional(),
  folderId: z.string().optional(), // "null": the top of the library
  favorite: queryBoolean.optional(),
  saveMode: SaveModeSchema.optional(),
  includeArchived: queryBoolean.optional(),
  unresolvedVariables: queryBoolean.optional(),
  limit: queryNumber.min(1).max(200).optional(),
  offset: queryNumber.min(0).optional(),
})
export type SearchQuery = z.infer<typeof SearchQuerySchema>

export const McpClientIdSchema = z.enum(['claude-desktop', 'cursor'])

export const AppLockPasswordSchema = z.strictObject({ password: z.string().min(1) })

/** The current password is asked for while there is one. */
export const AppLockEnableSchema = z.strictObject({
  password: z.string().min(1),
  currentPassword: z.string().optional(),
})
/**
 * The schema can't know whether a password is set, so it also accepts a request without
 * `currentPassword`; the caller has to decide whether that is enough.
 */
export const AppLockChangePasswordSchema = z.strictObject({
  newPassword: z.string().min(1),
  currentPassword: z.string().optional(),
})
export const AppLockOptionalPasswordSchema = z.strictObject({ password: z.string().optional() })

/**
 * Trimming comes before the length checks, so "   " becomes empty and is refused, and the 120
 * characters are counted without outer spaces.
 */
const libraryNameSchema = z.string().trim().min(1).max(120)

export const LibraryInputSchema = z.strictObject({ name: libraryNameSchema })
export type LibraryInput = z.infer<typeof LibraryInputSchema>

/**
 * `{}` and `{ settings: {} }` both pass, so code that applies a patch must cope with nothing to
 * change.
 */
export const LibraryPatchSchema = z.strictObject({
  name: libraryNameSchema.optional(),
  settings: z
    .strictObject({
      aiAppAccess: z.enum(['full', 'read-only', 'off']).optional(),
      attachmentMaxBytes: z.int().min(1).optional(),
      aiAppChangesPerHour: z.int().min(1).nullable().optional(), // null: no limit
    })
    .optional(),
})
export type LibraryPatch = z.infer<typeof LibraryPatchSchema>

/**
 * `folderId` has three states that the parsed value keeps apart: an id, null, and left out.
 */
export const MoveBlockInputSchema = z.strictObject({
  libraryId: idString,
  folderId: idString.nullable().optional(),
})

/**
 * Copies the fields of the block move, so a change there applies here too.
 */
export const MovePromptInputSchema = z.strictObject({
  ...MoveBlockInputSchema.shape,
  includeBlocks: z.boolean().optional(),
})

/**
 * An empty list is refused, but the same item listed twice is not.
 */
export const PurgeDeletedInputSchema = z.strictObject({
  items: z
    .array(z.strictObject({ entityType: z.enum(['block', 'prompt']), id: idString }))
    .min(1)
    .max(MAX_PURGED_AT_ONCE),
})

export const ProfilePatchSchema = z.strictObject({
  displayName: z.string().max(200).optional(),
  deviceName: z.string().max(200).optional(),
})
