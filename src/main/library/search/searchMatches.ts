/** Where the words of a search stand in an item: in its own fields or in what hangs on it. */

import type { EntityType, Variable } from '../../../shared/items.ts'
import type { SearchResult } from '../../../shared/schemas/search.ts'
import { matchesSearch } from '../../../shared/text/search.ts'
import { IN_JSON_IDS, scopeSql } from '../../storage/conditions.ts'
import { getDb } from '../../storage/database.ts'
import { UNREADABLE, type Unreadable } from '../../storage/encryption.ts'
import { visibleScope } from '../../storage/libraries.ts'
import { type BlockRow, type PromptRow, rowFormat } from '../../storage/records.ts'
import { parseBlockRefs, parseTags } from '../../storage/storedLists.ts'
import { getAllExpectedOutputs } from '../expectedOutputs.ts'
import { getAllNotes } from '../notes.ts'
import { type PlainTexts, readTexts } from '../plainTexts.ts'
import { filePathsByPrompt } from '../prompts/skillFileStore.ts'

export type TextSearch = {
  query: string
  libraries: readonly string[]
  texts: PlainTexts
}

type Places<Kind> = Extract<SearchResult, { entityType: Kind }>['matchedIn']

/** Gives the places in their order; none when the item doesn't match. */
export function blockMatcher({ query, libraries, texts }: TextSearch, blocks: readonly BlockRow[]) {
  const attached = attachedTexts('block', libraries)
  readTexts(getDb(), texts, 'block', idsOf(blocks))
  return (row: BlockRow): Places<'block'> =>
    placesOf(query, {
      name: [row.name],
      content: textsIn(texts.get(`block:${row.id}`)),
      tags: [parseTags(row.tags).join(' ')],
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
      tags: [parseTags(row.tags).join(' ')],
      content: contentOf(row),
      ...attached(row.id),
      file: filePaths.get(row.id) ?? [],
    })
}

export function variableMatcher({ query }: TextSearch) {
  return ({ name, description, value }: Variable): Places<'variable'> =>
    placesOf(query, { name: [name], description: [description], value: [value] })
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
  const withOwnText = prompts.filter((row) => !blockIds.has(row.id))
  readTexts(getDb(), texts, 'prompt', idsOf(withOwnText))
  return ({ id }: PromptRow): string[] => {
    const ids = blockIds.get(id)
    return ids ? [ids.map(textOfBlock).join(' ')] : textsIn(texts.get(`prompt:${id}`))
  }
}

/** Of every library that the request may see; deleted blocks have none. */
function textsOfBlocks(ids: ReadonlySet<string>, texts: PlainTexts) {
  const db = getDb()
  const scope = scopeSql(visibleScope())
  const live = db
    .prepare(
      `SELECT id FROM blocks WHERE id ${IN_JSON_IDS} AND ${scope.sql} AND deleted_at IS NULL`,
    )
    .all(JSON.stringify([...ids]), ...scope.params) as { id: string }[]
  readTexts(db, texts, 'block', idsOf(live))
  const liveIds = new Set(idsOf(live))
  return (id: string) => (liveIds.has(id) ? textsIn(texts.get(`block:${id}`)).join() : '')
}

function idsOf(rows: readonly { id: string }[]): string[] {
  return rows.map(({ id }) => id)
}

/** In a damaged text nothing is found. */
function textsIn(text: string | Unreadable | undefined): string[] {
  return text === undefined || text === UNREADABLE ? [] : [text]
}
