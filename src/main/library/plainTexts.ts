import type { DatabaseSync } from 'node:sqlite'
import type { EntityType } from '../../shared/items.ts'
import { IN_JSON_IDS } from '../storage/conditions.ts'
import { contentKeyGeneration, readText, type Unreadable } from '../storage/encryption.ts'
import { visibleScope } from '../storage/libraries.ts'
import { changedIds, startNewsRead } from '../storage/listCursor.ts'
import { rowSlices } from '../storage/rowSlices.ts'

/** Decrypted texts, by "block:" or "prompt:" and the item's id. */
export type PlainTexts = Map<string, string | Unreadable>

/** Decrypts a text only the first time that the request asks for it. */
export function decryptOnce(texts: PlainTexts, key: string, stored: string): string | Unreadable {
  const known = texts.get(key)
  if (known !== undefined) return known
  const text = readText(stored)
  texts.set(key, text)
  return text
}

const TEXTS = { block: ['blocks', 'content'], prompt: ['prompts', 'static_text'] } as const

/** Reads those of the items' texts that aren't there yet. A prompt without a text of its own has none. */
export function readTexts(
  db: DatabaseSync,
  texts: PlainTexts,
  kind: EntityType,
  ids: readonly string[],
) {
  const unread = ids.filter((id) => !texts.has(`${kind}:${id}`))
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
    for (const { id, text } of rows) texts.set(`${kind}:${id}`, readText(String(text)))
  }
}

const KEPT_MS = 60_000

let kept: { readFor: string; cursor: string; texts: PlainTexts } | null = null
let forgetting: NodeJS.Timeout | undefined

/**
 * The texts that the last searches have read, without those that have changed since. Searches come
 * in a row, letter by letter, and most of their time goes into decrypting.
 */
export function searchedTexts(db: DatabaseSync): PlainTexts {
  // Who sees other libraries must not find what somebody else has read in them.
  const readFor = JSON.stringify([contentKeyGeneration(), visibleScope(db)])
  const last = kept?.readFor === readFor ? kept : { cursor: '', texts: new Map() }
  const { cursor, after } = startNewsRead(db, 'searched-texts', last.cursor)
  const texts: PlainTexts = after === null ? new Map() : last.texts
  for (const id of after === null ? [] : changedIds(db, after, ['block', 'prompt'])) {
    texts.delete(`block:${id}`)
    texts.delete(`prompt:${id}`)
  }
  kept = { readFor, cursor, texts }
  clearTimeout(forgetting)
  forgetting = setTimeout(() => {
    kept = null
  }, KEPT_MS).unref()
  return texts
}
