/** Where the words of a search stand in an item: in its own fields or in what hangs on it. */

import type { EntityType, Variable } from '../../shared/items.ts'
import type { SearchResult } from '../../shared/schemas/search.ts'
import { matchesSearch } from '../../shared/text/variableUsage.ts'
import { IN_JSON_IDS, scopeSql } from '../storage/conditions.ts'
import { getDb } from '../storage/database.ts'
import { visibleScope } from '../storage/libraries.ts'
import { type BlockRow, type PromptRow, parseBlockRefs, rowFormat } from '../storage/records.ts'
import { getAllExpectedOutputs } from './expectedOutputs.ts'
import { getAllNotes } from './notes.ts'
import { decryptOnce, type PlainTexts } from './plainTexts.ts'
import { filePathsByPrompt } from './prompts/skillFileStore.ts'

export type TextSearch = {
  query: string
  libraries: readonly string[]
  texts: PlainTexts
}

type Places<Kind> = Extract<SearchResult, { entityType: Kind }>['matchedIn']

/** Gives the places in their order; none when the item doesn't match. */
export function blockMatcher({ query, libraries, texts }: TextSearch) {
  const attached = attachedTexts('block', libraries)
  return (row: BlockRow): Places<'block'> =>
    placesOf(query, {
      name: [row.name],
      content: [decryptOnce(texts, `block:${row.id}`, row.content)],
      tags: [tagsOf(row).join(' ')],
      ...attached(row.id),
    })
}

export function promptMatcher(search: TextSearch, prompts: readonly PromptRow[]) {
  const { query, libraries } = search
  const attached = attachedTexts('prompt', libraries)
  const filePaths = filePathsByPrompt(getDb(), libraries)
  const contentOf = contentReader(search, prompts)
  return (row: PromptRow): Places<'prompt'> =>
    placesOf(query, {
      name: [row.name],
      description: [row.description],
      tags: [tagsOf(row).join(' ')],
      content: contentOf(row),
      ...attached(row.id),
      file: filePaths.get(row.id) ?? [],
    })
}

export function variableMatcher({ query }: TextSearch) {
  return ({ name, description, value }: Variable): Places<'variable'> =>
    placesOf(query, { name: [name], description: [description], value: [value] })
}

export function tagsOf(row: { tags: string }): string[] {
  return JSON.parse(row.tags)
}

function placesOf<Place extends string>(
  query: string,
  texts: Record<Place, readonly string[]>,
): Place[] {
  const places = Object.keys(texts) as Place[]
  return places.filter((place) => texts[place].some((text) => matchesSearch(query, text)))
}

/** The comments and expected outputs of all items of the kind, read once, by item. */
function attachedTexts(kind: EntityType, libraries: readonly string[]) {
  const notes = contentsByItem(getAllNotes(kind, libraries))
  const outputs = contentsByItem(getAllExpectedOutputs(kind, libraries))
  return (id: string) => ({ note: notes.get(id) ?? [], expected_output: outputs.get(id) ?? [] })
}

function contentsByItem(items: readonly { entityId: string; content: string }[]) {
  const contents = new Map<string, string[]>()
  for (const { entityId, content } of items) {
    const list = contents.get(entityId)
    if (list) list.push(content)
    else contents.set(entityId, [content])
  }
  return contents
}

/** The text of a prompt, which for one that is built from blocks is theirs. A set has none. */
function contentReader({ texts }: TextSearch, prompts: readonly PromptRow[]) {
  const blockIds = new Map(
    prompts
      .filter((row) => row.save_mode === 'dynamic' && rowFormat(row) !== 'set')
      .map((row) => [row.id, parseBlockRefs(row.block_ids)?.map((ref) => ref.blockId) ?? []]),
  )
  const textOfBlock = textsOfBlocks(new Set([...blockIds.values()].flat()), texts)
  return (row: PromptRow): string[] => {
    const ids = blockIds.get(row.id)
    if (ids) return [ids.map(textOfBlock).join(' ')]
    return row.static_text === null ? [] : [decryptOnce(texts, `prompt:${row.id}`, row.static_text)]
  }
}

/**
 * Of every library that the request may see; deleted blocks have none. That holds for the
 * texts that the search has read before, too.
 */
function textsOfBlocks(ids: ReadonlySet<string>, texts: PlainTexts) {
  const unread = [...ids].filter((id) => !texts.has(`block:${id}`))
  const scope = scopeSql(visibleScope())
  const rows = getDb()
    .prepare(`
      SELECT id, content FROM blocks
      WHERE id ${IN_JSON_IDS} AND ${scope.sql} AND deleted_at IS NULL`)
    .all(JSON.stringify(unread), ...scope.params) as Pick<BlockRow, 'id' | 'content'>[]
  for (const { id, content } of rows) decryptOnce(texts, `block:${id}`, content)
  return (id: string) => texts.get(`block:${id}`) ?? ''
}
