/** What goes along with items into another library, and what their texts would miss there. */

import type { DatabaseSync } from 'node:sqlite'
import type { EntityType } from '../../shared/items.ts'
import type { MovePlan } from '../../shared/schemas/itemChanges.ts'
import { readingKey } from '../../shared/text/readingKey.ts'
import { buildVariableMap, createVariableLookup } from '../../shared/text/variables.ts'
import { namesOfBlockText, namesOfPromptText } from '../../shared/text/variableUsage.ts'
import { inSlicesOf } from '../pace.ts'
import { IN_JSON_IDS } from '../storage/conditions.ts'
import { getDb } from '../storage/database.ts'
import { parseBlockRefs } from '../storage/storedLists.ts'
import { embeddedBlockIds, isBesideItem } from './itemState.ts'
import { libraryOfItem } from './libraryOfItem.ts'
import { refusalOfMove } from './moves.ts'
import { crossLibraryBlocks } from './prompts/crossLibrary.ts'
import { usageInputOf } from './variables/usageInput.ts'
import { getVariablesNamed } from './variables/variables.ts'

/** Other requests are answered after so long, however many items there are. */
const SLICE_MS = 10

type MovedItem = { entityType: EntityType; id: string }

/** The items lie in one library. */
export async function planMove(items: readonly MovedItem[], targetId: string): Promise<MovePlan> {
  const db = getDb()
  const idsOf = (kind: EntityType) =>
    items.filter(({ entityType }) => entityType === kind).map(({ id }) => id)
  const promptIds = idsOf('prompt')
  const blockIds = [
    ...new Set([
      ...idsOf('block'),
      ...embeddedBlockIds(db, promptIds),
      ...blocksThatFollow(db, promptIds, targetId),
    ]),
  ]
  const remarksIn = (table: string) =>
    countOf(db, table, 'prompt', promptIds) + countOf(db, table, 'block', blockIds)
  const together = new Set(promptIds)
  const refused: (MovedItem & { message: string })[] = []
  const letOthersIn = inSlicesOf(SLICE_MS)
  for (const item of items) {
    await letOthersIn()
    const message = refusalOfMove(item, targetId, together)
    if (message !== null) refused.push({ ...item, message })
  }
  // A block that prompts take along is refused with them, and their way out is the one to tell.
  const first = refused.find(({ entityType }) => entityType === 'prompt') ?? refused[0]
  return {
    refusal: first?.message ?? null,
    refusedIds: refused.map(({ id }) => id),
    comments: remarksIn('notes'),
    outputs: remarksIn('expected_outputs'),
    ...comparedVariables(items, { promptIds, blockIds }, targetId),
  }
}

function blocksThatFollow(db: DatabaseSync, promptIds: readonly string[], targetId: string) {
  const lists = db
    .prepare(
      `SELECT block_ids AS refs FROM prompts WHERE id ${IN_JSON_IDS} AND save_mode = 'dynamic'`,
    )
    .all(JSON.stringify(promptIds)) as { refs: string | null }[]
  const refs = lists.flatMap((list) => parseBlockRefs(list.refs) ?? [])
  return crossLibraryBlocks(db, targetId, refs).map(({ id }) => id)
}

function countOf(db: DatabaseSync, table: string, kind: EntityType, ids: readonly string[]) {
  const row = db
    .prepare(`
      SELECT count(*) AS remarks FROM ${table} WHERE entity_type = ? AND entity_id ${IN_JSON_IDS}
        AND ${isBesideItem(kind)}`)
    .get(kind, JSON.stringify(ids))
  return Number(row?.remarks)
}

/** Those that fill the texts now, beside what the other library has of these names. */
function comparedVariables(
  [item]: readonly MovedItem[],
  { promptIds, blockIds }: { promptIds: string[]; blockIds: string[] },
  targetId: string,
): Pick<MovePlan, 'variables' | 'otherValues'> {
  const sourceId = item ? libraryOfItem(item.entityType, item.id) : null
  if (sourceId === null) return { variables: [], otherValues: [] }
  const { blocks, prompts } = usageInputOf(blockIds, promptIds)
  const names = [
    ...blocks.flatMap(namesOfBlockText),
    ...prompts.flatMap((prompt) => [
      ...namesOfPromptText(prompt),
      ...(prompt.skillVariableNames ?? []),
    ]),
  ]
  const needed = getVariablesNamed(names, sourceId)
  const neededNames = needed.map(({ name }) => name)
  const there = getVariablesNamed(neededNames, targetId)
  const present = new Set(there.map(({ name }) => readingKey(name)))
  const [inText, elsewhere] = [needed, there].map((variables) => {
    const find = createVariableLookup(buildVariableMap(variables))
    return (name: string) => {
      const variable = find(name)
      return variable && (variable.runtime ? null : variable.value)
    }
  })
  return {
    variables: needed
      .filter(({ name }) => !present.has(readingKey(name)))
      .map(({ id, name }) => ({ id, name })),
    otherValues: [...new Set(neededNames)].flatMap((name) => {
      const [before, value] = [inText(name), elsewhere(name)]
      return before === undefined || value === undefined || value === before ? [] : { name, value }
    }),
  }
}
