// Search, settings, and tags.

import { z } from 'zod'
import { PromptItemKindSchema, SaveModeSchema } from '../../schemas/items.ts'
import type { SearchResults } from '../../schemas/search.ts'
import type { AppConfig, AppSettings } from '../../settings/defaults.ts'
import { hasTag, withTag } from '../../text/tags.ts'
import { shortName } from '../cards/names.ts'
import { argumentsOf, givenText, searchedFor } from '../words/arguments.ts'
import {
  CATEGORY_ALIAS_NOTE,
  FULL_ACCESS,
  LIBRARY_ACCESS_NOTE,
  LIST_LIBRARY_NOTE,
} from './notes.ts'
import {
  type ApiRequest,
  answerOf,
  assertListed,
  type CardFacts,
  defineTool,
  entityTypeParam,
  idParam,
  itemPath,
  sending,
  type ToolCard,
  textResult,
} from './tool.ts'

export const overviewTools = [
  defineTool({
    name: 'get_config',
    description: 'Get the block types and the prompt categories.',
    input: {},
    access: 'read',
    async run(_input, request) {
      const { blockTypes, promptTypes } = (await request('/config')) as AppConfig
      // Older callers know the list by its older name.
      return textResult({ blockTypes, categories: promptTypes, promptTypes })
    },
  }),
  defineTool({
    name: 'list_libraries',
    description: `List the libraries you can see: the personal library and any team libraries on this computer. Each has \`id\`, \`name\`, \`kind\` (personal or team), \`role\` (owner, editor or reader; a reader's library is read-only for everyone using this computer) and \`settings.aiAppAccess\` (full or read-only for AI apps; a library that is off for AI apps is not listed). ${LIBRARY_ACCESS_NOTE} Use an id from here as the \`libraryId\` for creating and moving items. Creating, joining, approving and removing libraries is done in the Brindlewick app, not through this tool.`,
    input: {},
    access: 'read',
    run: (_input, request) => answerOf(request('/libraries')),
  }),
]

const NO_SUCH_PHRASE =
  'Words are found only where they stand together like this. Search again with one of them.'

export const searchTools = [
  defineTool({
    name: 'search',
    description: `Search blocks, prompts and variables with filters. Each result has \`entityType\` and \`matchedIn\` (the fields of the item that matched: name, description, content, tags, note, expected_output or value). Use this instead of list_blocks, list_prompts or list_variables when you look for something specific: those return every row, at a cost in tokens that grows with the library. A hit in a note or expected output gives the block or prompt it belongs to. An empty query with no filters gives everything, page by page. Archived items are left out unless \`includeArchived\` is true, as in the list tools. Block results carry the same \`usedBy\` as get_block and list_blocks, variable results the \`usedBy\` of list_variables. \`unresolvedVariables\` true gives only the blocks and prompts with a \`{{variable}}\` that no variable of their library defines (each result then carries \`unresolvedVariables\`, the names; a dynamic prompt is checked in its composed text, a Markdown document never has any), false only those without; either leaves variables out. A Markdown document is a prompt, with \`entityType\` "prompt", \`format\` "markdown" and always \`saveMode\` "static"; ordinary prompts carry \`format\` "standard". It searches every library you can see.${LIST_LIBRARY_NOTE}`,
    input: {
      query: z.string().optional(),
      entityType: z.array(z.enum(['block', 'prompt', 'variable'])).optional(),
      type: z.string().optional(),
      promptType: z.string().optional().describe(CATEGORY_ALIAS_NOTE),
      category: z.string().optional(),
      kind: z.array(PromptItemKindSchema).optional(),
      tags: z.array(z.string()).optional(),
      folderId: z.string().nullable().optional(),
      favorite: z.boolean().optional(),
      saveMode: SaveModeSchema.optional(),
      includeArchived: z.boolean().optional(),
      unresolvedVariables: z.boolean().optional(),
      limit: z.int().min(1).max(200).optional(),
      offset: z.int().min(0).optional(),
    },
    access: 'read',
    line: ({ query }, _result, done) => done + searchedFor(query),
    async run(input, request) {
      // In this order; a null folder is the top of the library.
      const { query, entityType, type, promptType, category, kind, tags, folderId, ...rest } = input
      if (folderId) await assertListed('folder', folderId, request)
      const { favorite, saveMode, includeArchived, unresolvedVariables, limit, offset } = rest
      const fields = {
        ...{ query, entityType, type, promptType, category, kind, tags, folderId, favorite },
        ...{ saveMode, includeArchived, unresolvedVariables, limit, offset },
      }
      const pairs = Object.entries(fields).flatMap(([name, value]) =>
        value === undefined ? [] : [value].flat().map((one) => [name, String(one)]),
      )
      const search = new URLSearchParams(pairs).toString()
      const found = await request(search === '' ? '/search' : `/search?${search}`)
      const hasSeveralWords = /\S\s+\S/.test(query ?? '')
      const isMissed = hasSeveralWords && (found as SearchResults).total === 0
      return { ...textResult(found), ...(isMissed && { note: NO_SUCH_PHRASE }) }
    },
  }),
  defineTool({
    name: 'get_settings',
    description:
      "Get the current app settings (theme, spellcheck, hidden columns, app-lock status, externalAccess, home-screen widgets, etc). Read-only — settings are changed from the desktop app's own UI, not via MCP.",
    input: {},
    access: 'read',
    async run(_input, request) {
      // The instruction texts alone would fill a quarter of a chat's room.
      const { aiInstructions: _texts, ...settings } = (await request('/settings')) as AppSettings
      return textResult(settings)
    },
  }),
]

const tagged = {
  itemType: entityTypeParam.describe('Whether `id` is a block or a prompt.'),
  id: idParam,
  tags: z.array(z.string().min(1)).min(1).describe('The tags, each as its own string.'),
}
type Tagged = z.infer<z.ZodObject<typeof tagged>>

export const tagTools = [
  defineTool({
    name: 'add_tags',
    description: `Add tags to a block or a prompt, keeping the tags it already has. A tag it already has (in any letter case) is not added twice. Use this instead of update_block or update_prompt to tag something: those replace the whole tag list. ${FULL_ACCESS}`,
    input: tagged,
    access: 'write',
    card: (input, facts) => tagsCard('Add tags to', input, facts),
    line: tagsLine,
    run: (input, request) => changeTags(input, request, (has, given) => given.reduce(withTag, has)),
  }),
  defineTool({
    name: 'remove_tags',
    description: `Remove tags from a block or a prompt, keeping every other tag it has. Letter case is ignored; a tag it does not have is skipped. ${FULL_ACCESS}`,
    input: tagged,
    access: 'write',
    card: (input, facts) => tagsCard('Remove tags from', input, facts),
    line: tagsLine,
    run: (input, request) =>
      changeTags(input, request, (has, given) => has.filter((tag) => !hasTag(given, tag))),
  }),
]

function tagsCard(does: string, { tags }: Tagged, { item }: CardFacts): ToolCard {
  return {
    action: `${does} ${item}: ${tags.map(shortName).join(', ')}`,
    tells: ['tags'],
    isNew: true,
  }
}

function tagsLine({ itemType, tags }: Tagged, result: unknown, done: string): string {
  const name = givenText(argumentsOf(result).name)
  return `${done}${name === null ? '' : ` ${itemType} "${name}"`}: ${tags.join(', ')}`
}

async function changeTags(
  { itemType, id, tags: given }: Tagged,
  request: ApiRequest,
  change: (has: readonly string[], given: readonly string[]) => readonly string[],
) {
  const path = itemPath(itemType, id)
  const item = (await request(path)) as { tags?: string[] }
  const has = item.tags ?? []
  const tags = change(has, given.reduce<readonly string[]>(withTag, []))
  return answerOf(request(path, sending('PATCH', { tags, began: { tags: has } })))
}
