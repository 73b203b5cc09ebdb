/** Where the words of a search stand in an item: in its own fields or in what hangs on it. */

import type { EntityType, Variable } from '../../../shared/items.ts'
import type { SearchResult } from '../../../shared/schemas/search.ts'
import {
  joinedMatcher,
  joinFields,
  matchesSearch,
  normalizeQuery,
  searchedNames,
} from '../../../shared/text/search.ts'
import { assertAwaited } from '../../storage/awaitedRead.ts'
import { IN_JSON_IDS, scopeSql } from '../../storage/conditions.ts'
import { getDb } from '../../storage/database.ts'
import { visibleScope } from '../../storage/libraries.ts'
import { type BlockRow, type PromptRow, readSkill, rowFormat } from '../../storage/records.ts'
import { parseBlockRefs, parseTags } from '../../storage/storedLists.ts'
import { getAllExpectedOutputs } from '../expectedOutputs.ts'
import { getAllNotes } from '../notes.ts'
import { filePathsByPrompt } from '../prompts/skillFileStore.ts'
import type { KeptForSearches } from './keptForSearches.ts'

export type TextSearch = {
  query: string
  libraries: readonly string[]
  kept: KeptForSearches
}

type Places<Kind> = Extract<SearchResult, { entityType: Kind }>['matchedIn']

/** Gives the places in their order; none when the item doesn't match. */
export function blockMatcher(search: TextSearch, blocks: readonly BlockRow[]) {
  const wanted = normalizeQuery(search.query)
  const attached = attachedTexts(search, 'block')
  const textOf = search.kept.textsOf('block', idsOf(blocks))
  const labelsOf = labelsReader<BlockRow>(search, 'block', ({ name, tags }) => ({
    name,
    tags: parseTags(tags).join(' '),
  }))
  return (row: BlockRow): Places<'block'> => {
    const { name, tags } = labelsOf(row)
    const content = textOf(row.id)
    return placesOf(wanted, { name, content, tags, ...attached(row.id) })
  }
}

export function promptMatcher(search: TextSearch, prompts: readonly PromptRow[]) {
  const { query, libraries, kept } = search
  const wanted = normalizeQuery(query)
  const attached = attachedTexts(search, 'prompt')
  const filePaths = kept.once(`file paths ${libraries}`, () =>
    keysByItem(filePathsByPrompt(getDb(), libraries)),
  )
  const contentOf = contentReader(search, prompts)
  const labelsOf = labelsReader<PromptRow>(search, 'prompt', (row) => ({
    name: searchedNames({ name: row.name, skill: readSkill(row.skill) }),
    description: row.description,
    tags: parseTags(row.tags).join(' '),
  }))
  return (row: PromptRow): Places<'prompt'> => {
    const { name, description, tags } = labelsOf(row)
    return placesOf(wanted, {
      name,
      description,
      tags,
      content: contentOf(row),
      ...attached(row.id),
      file: filePaths.get(row.id) ?? [],
    })
  }
}

export function variableMatcher({ query }: TextSearch) {
  return ({ name, description, value }: Variable): Places<'variable'> =>
    // As the name stands in texts, from which it may have been copied.
    Object.entries({ name: `{{${name}}}`, description, value }).flatMap(([place, text]) =>
      matchesSearch(query, text) ? [place as Places<'variable'>[number]] : [],
    )
}

/** All texts are given as searches compare them, or whether the words stand there. */
function placesOf<Place extends string>(
  wanted: string,
  texts: Record<Place, string | readonly string[] | boolean>,
): Place[] {
  assertAwaited()
  const places = Object.keys(texts) as Place[]
  return places.filter((place) => {
    const text: string | readonly string[] | boolean = texts[place]
    if (typeof text === 'object') return text.some((each) => each.includes(wanted))
    return typeof text === 'string' ? text.includes(wanted) : text
  })
}

/** An item's short texts, which are made ready once. */
function labelsReader<Row extends { id: string }>(
  { kept }: TextSearch,
  kind: EntityType,
  textsOf: (row: Row) => Record<string, string>,
) {
  const known = kept.ofEach<Record<string, string>>(`labels of ${kind}s`)
  return (row: Row) => {
    let labels = known.get(row.id)
    if (!labels) {
      const texts = Object.entries(textsOf(row))
      labels = Object.fromEntries(texts.map(([field, text]) => [field, joinFields([text])]))
      known.set(row.id, labels)
    }
    return labels
  }
}

/** The comments and expected outputs of all items of the kind, by item. */
function attachedTexts({ libraries, kept }: TextSearch, kind: EntityType) {
  const { notes, outputs } = kept.once(`attached to ${kind}s ${libraries}`, () => ({
    notes: contentsByItem(getAllNotes(kind, libraries)),
    outputs: contentsByItem(getAllExpectedOutputs(kind, libraries)),
  }))
  return (id: string) => ({ note: notes.get(id) ?? [], expected_output: outputs.get(id) ?? [] })
}

function contentsByItem(items: readonly { entityId: string; content: string }[]) {
  const byItem = Map.groupBy(items, ({ entityId }) => entityId)
  return keysByItem(new Map([...byItem].map(([id, own]) => [id, own.map((item) => item.content)])))
}

function keysByItem(texts: ReadonlyMap<string, readonly string[]>): Map<string, string[]> {
  return new Map([...texts].map(([id, own]) => [id, own.map((text) => joinFields([text]))]))
}

/** The text of a prompt, which for one that is built from blocks is theirs. A set has none. */
function contentReader({ query, kept }: TextSearch, prompts: readonly PromptRow[]) {
  const blocksOf = blocksOfPrompts(kept)
  const built = new Set(
    prompts.filter((row) => row.save_mode === 'dynamic' && rowFormat(row) !== 'set'),
  )
  const used = new Set([...built].flatMap(blocksOf))
  const isInBlocks = joinedMatcher(normalizeQuery(query), textsOfBlocks(used, kept))
  const textOf = kept.textsOf('prompt', idsOf(prompts.filter((row) => !built.has(row))))
  return (row: PromptRow): string | boolean =>
    built.has(row) ? isInBlocks(blocksOf(row)) : textOf(row.id)
}

/** By id, in their order. */
export function blocksOfPrompts(kept: KeptForSearches) {
  const known = kept.ofEach<readonly string[]>('blocks of prompts')
  return (row: PromptRow) =>
    known.getOrInsertComputed(
      row.id,
      () => parseBlockRefs(row.block_ids)?.map((ref) => ref.blockId) ?? [],
    )
}

/** Of every library that the request may see; deleted blocks have none. */
function textsOfBlocks(ids: ReadonlySet<string>, kept: KeptForSearches) {
  const live = kept.ofEach<boolean>('live blocks')
  const unknown = [...ids].filter((id) => !live.has(id))
  if (unknown.length > 0) {
    const scope = scopeSql(visibleScope())
    const found = getDb()
      .prepare(`
        SELECT id FROM blocks WHERE id ${IN_JSON_IDS} AND ${scope.sql} AND deleted_at IS NULL`)
      .all(JSON.stringify(unknown), ...scope.params)
    for (const id of unknown) live.set(id, false)
    for (const { id } of found) live.set(String(id), true)
  }
  const textOf = kept.textsOf(
    'block',
    [...ids].filter((id) => live.get(id)),
  )
  return (id: string) => (live.get(id) ? textOf(id) : '')
}

function idsOf(rows: readonly { id: string }[]): string[] {
  return rows.map(({ id }) => id)
}
