import { getDb } from '../storage/database.ts'

const ITEMS_OF_KIND = {
  block: 'blocks WHERE deleted_at IS NULL AND',
  prompt: 'prompts WHERE deleted_at IS NULL AND',
  folder: 'folders WHERE',
  variable: 'variables WHERE',
  note: 'notes WHERE',
  expectedOutput: 'expected_outputs WHERE',
}
export type ItemKind = keyof typeof ITEMS_OF_KIND

/** The library that holds an item, whoever may see it; null when there is no such item. */
export function libraryOfItem(kind: ItemKind, id: string): string | null {
  const row = getDb().prepare(`SELECT workspace_id FROM ${ITEMS_OF_KIND[kind]} id = ?`).get(id)
  return row ? String(row.workspace_id) : null
}
