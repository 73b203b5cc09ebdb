/*
 * Defines both ends of a search: the query that a client sends, and the page of results that it
 * gets back. A result is the found item itself, with its kind and the places where the text
 * matched added to it. The query is checked at run time, while the results are only types.
 */
import { z } from 'zod'
import type { Block, Prompt, UsedByPrompt } from '../items.ts'
import { PromptItemKindSchema, SaveModeSchema } from './items.ts'
import { queryBoolean, queryList, queryNumber } from './queries.ts'
import type { ListedVariable } from './variables.ts'

/**
 * `entityType` is a literal, so testing it narrows a `SearchResult` to one kind. `Place` limits
 * `matchedIn` to the fields that this kind has; 'file', for example, occurs only with prompts.
 */
type Found<Kind extends string, Place extends string> = { entityType: Kind; matchedIn: Place[] }

type Unresolved = { unresolvedVariables?: string[] }

export type SearchResult =
  | (Block &
      Unresolved & { usedBy: UsedByPrompt[] } & Found<
        'block',
        'name' | 'content' | 'tags' | 'note' | 'expected_output'
      >)
  | (Prompt &
      Unresolved &
      Found<
        'prompt',
        'name' | 'description' | 'tags' | 'content' | 'note' | 'expected_output' | 'file'
      >)
  | (ListedVariable & Found<'variable', 'name' | 'description' | 'value'>)

/** One page of results, and how many there are in all. */
export type SearchResults = { results: SearchResult[]; total: number }

/**
 * These names match the `entityType` values in `SearchResult`; a new kind has to be added in both
 * places.
 */
const searchEntityTypeSchema = z.enum(['block', 'prompt', 'variable'])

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
  beyondLists: queryBoolean.optional(), // leaves out what the window finds in its own lists
  unresolvedVariables: queryBoolean.optional(),
  limit: queryNumber.min(1).max(200).optional(),
  offset: queryNumber.min(0).optional(),
})

export type SearchQuery = z.infer<typeof SearchQuerySchema>
