/**
 * What hangs on a block or a prompt: marks, comments, expected outputs, files, history, and the blocks of a
 * prompt's own. It has lines of its own, and its item may be gone for good on other computers. So
 * whoever brings an item back sends all of it again.
 */

import type { DatabaseSync } from 'node:sqlite'
import { PERSONAL_LIBRARY_ID } from '../../../../shared/items.ts'
import { embeddedBlockIds } from '../../../library/itemState.ts'
import { IN_JSON_IDS } from '../../../storage/conditions.ts'
import { parseBlockRefs, parsePromptIds } from '../../../storage/storedLists.ts'
import { ID_COLUMNS, KINDS, VERSIONS } from '../items/kinds.ts'
import { enqueueNew, type ItemKey, resend } from '../items/outbox.ts'

/** What an item is made of, lies in or belongs to. */
export function neededBy(row: Readonly<Record<string, unknown>>): string[] {
  const { block_ids: blockIds = null, prompt_ids: promptIds = null } = row
  return [
    ...ID_COLUMNS.map((column) => row[column]),
    ...(parseBlockRefs(blockIds as string | null) ?? []).map(({ blockId }) => blockId),
    ...(parsePromptIds(promptIds as string | null) ?? []),
  ].filter((id) => typeof id === 'string')
}

type Owner = { kind: 'block' | 'prompt'; id: string }

export function sendBelongings(db: DatabaseSync, libraryId: string, { kind, id }: Owner) {
  const idsIn = (table: string, condition: string, ids: readonly string[]) =>
    db
      .prepare(
        `SELECT id FROM ${table} WHERE ${condition} ${IN_JSON_IDS} ORDER BY created_at, rowid`,
      )
      .all(JSON.stringify(ids))
      .map((row) => String(row.id))
  const remarks = (ofKind: Owner['kind'], ids: readonly string[]): ItemKey[] => {
    const ofItems = `workspace_id = '${libraryId}' AND entity_type = '${ofKind}' AND entity_id`
    return [
      ...idsIn('notes', ofItems, ids).map((key) => ({ kind: 'note' as const, id: key })),
      ...idsIn('expected_outputs', ofItems, ids).map((key) => ({
        kind: 'expectedOutput' as const,
        id: key,
      })),
    ]
  }
  const marks = db.prepare(`SELECT rating, favorite FROM ${KINDS[kind].table} WHERE id = ?`).get(id)
  const ownBlocks = kind === 'prompt' ? embeddedBlockIds(db, [id]) : []
  const files = kind === 'prompt' ? idsIn('prompt_files', 'prompt_id', [id]) : []
  resend(db, libraryId, [
    ...(marks?.rating != null ? [{ kind: 'rating' as const, id }] : []),
    ...(marks?.favorite ? [{ kind: 'favorite' as const, id }] : []),
    ...files.map((key) => ({ kind: 'skillFile' as const, id: key })),
    ...remarks(kind, [id]),
    ...remarks('block', ownBlocks),
  ])
  if (libraryId !== PERSONAL_LIBRARY_ID) return
  const versions = Object.values(VERSIONS).flatMap(({ itemKind, table, parent }) =>
    idsIn(table, parent, itemKind === kind ? [id] : ownBlocks),
  )
  enqueueNew(
    db,
    libraryId,
    versions.map((key) => ({ kind: 'version', id: key, op: 'resend' })),
  )
}
