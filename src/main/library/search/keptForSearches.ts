/**
 * Searches come in a row, letter by letter, and look at every text of the library. What one of them
 * has read serves the next ones, and after a save only what has changed is read again.
 */

import type { DatabaseSync } from 'node:sqlite'
import type { EntityType } from '../../../shared/items.ts'
import { joinFields } from '../../../shared/text/search.ts'
import { IN_JSON_IDS } from '../../storage/conditions.ts'
import { contentKeyGeneration, readText, UNREADABLE } from '../../storage/encryption.ts'
import { visibleScope } from '../../storage/libraries.ts'
import { changedIds, startNewsRead } from '../../storage/listCursor.ts'
import { rowSlices } from '../../storage/rowSlices.ts'

/** A conversation with an AI app goes on for minutes; to read all texts again takes it seconds. */
export const KEPT_FOR_SEARCHES_MS = 5 * 60_000

type Kept = {
  db: DatabaseSync
  /** Who sees other libraries must not find what somebody else has read in them. */
  readFor: string
  cursor: string
  /** Each by the ids of items. */
  ofItems: Map<string, Map<string, unknown>>
  moment: string
  worked: Map<string, unknown>
}

let kept: Kept | null = null
let forgetting: NodeJS.Timeout | undefined

export type KeptForSearches = ReturnType<typeof keptForSearches>

export function keptForSearches(db: DatabaseSync) {
  const { ofItems, worked } = upToDate(db)
  clearTimeout(forgetting)
  forgetting = setTimeout(() => {
    kept = null
  }, KEPT_FOR_SEARCHES_MS).unref()

  /** What is known of each item, by its id, until that item changes. */
  function ofEach<Value>(what: string) {
    return ofItems.getOrInsertComputed(what, () => new Map()) as Map<string, Value>
  }
  return {
    ofEach,
    /** Works something out for this search and the next ones, until anything at all is written. */
    once<Value>(what: string, make: () => Value): Value {
      if (!worked.has(what)) worked.set(what, make())
      return worked.get(what) as Value
    },
    /** The texts of these items, by their ids. One without a text, or with a damaged one, has none. */
    textsOf(kind: EntityType, ids: readonly string[]) {
      const known = ofEach<string>(`texts of ${kind}s`)
      readTexts(db, known, kind, ids)
      return (id: string) => known.get(id) ?? ''
    },
  }
}

function upToDate(db: DatabaseSync): Kept {
  const readFor = JSON.stringify([contentKeyGeneration(), visibleScope(db)])
  const last = kept?.db === db && kept.readFor === readFor ? kept : null
  const moment = momentOf(db)
  const { cursor, after } = startNewsRead(db, 'searched-texts', last?.cursor ?? '')
  const ofItems: Kept['ofItems'] = last && after !== null ? last.ofItems : new Map()
  for (const id of after === null ? [] : changedIds(db, after, ['block', 'prompt'])) {
    for (const known of ofItems.values()) known.delete(id)
  }
  const worked: Kept['worked'] = last?.moment === moment ? last.worked : new Map()
  kept = { db, readFor, cursor, ofItems, moment, worked }
  return kept
}

/** Another one after each write, by this connection or any other. */
function momentOf(db: DatabaseSync): string {
  const version = db.prepare('PRAGMA data_version').get()
  const own = db.prepare('SELECT total_changes() AS changes').get()
  return `${version?.data_version} ${own?.changes}`
}

const TEXTS = { block: ['blocks', 'content'], prompt: ['prompts', 'static_text'] } as const

function readTexts(
  db: DatabaseSync,
  texts: Map<string, string>,
  kind: EntityType,
  ids: readonly string[],
) {
  const unread = ids.filter((id) => !texts.has(id))
  if (unread.length === 0) return
  const [table, column] = TEXTS[kind]
  const slices = rowSlices(db, {
    table,
    columns: `id, ${column} AS text`,
    where: `id ${IN_JSON_IDS} AND ${column} IS NOT NULL`,
    params: [JSON.stringify(unread)],
    order: 'rowid',
  })
  for (const rows of slices) {
    for (const row of rows) {
      const text = readText(String(row.text))
      texts.set(String(row.id), text === UNREADABLE ? '' : joinFields([text]))
    }
  }
}
