/** An item of this computer, as it would travel. */

import type { DatabaseSync } from 'node:sqlite'
import { isPlainObject } from '../../../../shared/isPlainObject.ts'
import { parseJson } from '../../../../shared/json/parseJson.ts'
import { isSafeId } from '../../../../shared/schemas/ids.ts'
import { readAttachment } from '../../../library/attachments.ts'
import { UNREADABLE, type Unreadable } from '../../../storage/encryption.ts'
import type { Row } from '../../../storage/records.ts'
import { plainRow } from './columns.ts'
import { wantedFolder } from './folders.ts'
import { KINDS } from './kinds.ts'
import type { ChangeAttachment, ChangePayload, SyncedKind } from './payload.ts'

/** Without what its history says of it. */
export function captureItem(
  db: DatabaseSync,
  kind: SyncedKind,
  stored: Row,
  op: ChangePayload['op'],
): ChangePayload | Unreadable {
  const plain = plainRow(KINDS[kind], stored)
  if (plain === UNREADABLE) return UNREADABLE
  const row = { ...plain, ...wantedFolder(db, kind, stored) }
  if (kind === 'prompt') {
    const blockIds = usableReferences(row.block_ids, 'blockId')
    const promptIds = usableReferences(row.prompt_ids, 'promptId')
    if (blockIds === UNREADABLE || promptIds === UNREADABLE) return UNREADABLE
    row.block_ids = blockIds
    row.prompt_ids = promptIds
  }
  const attachments = kind === 'expectedOutput' ? attachmentsOf(stored) : []
  return {
    kind,
    op: opOf(stored, op),
    id: String(stored.id),
    row,
    via: stored.updated_via === 'ai-app' ? 'ai-app' : 'app',
    aiAssist: null,
    ...(attachments.length > 0 && { attachments }),
  }
}

/** An item that was deleted and brought back since it was noted is there again. */
function opOf({ deleted_at: deletedAt }: Row, noted: ChangePayload['op']): ChangePayload['op'] {
  if (deletedAt != null) return 'delete'
  return noted === 'delete' ? 'upsert' : noted
}

/**
 * A stored list without the entries that name nothing: for one of them, every other computer would
 * refuse the prompt.
 */
function usableReferences(stored: unknown, key: 'blockId' | 'promptId'): unknown {
  if (stored === null || stored === '') return stored
  const list = parseJson(String(stored))
  if (!Array.isArray(list)) return UNREADABLE
  const usable = list.flatMap((entry: unknown) => {
    if (isPlainObject(entry)) return isSafeId(entry[key]) ? entry : []
    if (!isSafeId(entry)) return []
    // Older lists hold bare ids. Of prompts, others don't take them.
    return key === 'blockId' ? entry : { promptId: entry }
  })
  const isWhole = usable.length === list.length && usable.every((entry, at) => entry === list[at])
  return isWhole ? stored : JSON.stringify(usable)
}

/** A file that is missing or damaged is left out; the row still tells what it was. */
function attachmentsOf(output: Row): ChangeAttachment[] {
  const { attachment_path: path, attachment_filename: filename, attachment_mime: mime } = output
  const bytes = typeof path === 'string' ? readAttachment(path) : null
  if (bytes === null || bytes === UNREADABLE) return []
  return [
    {
      ref: 'attachment',
      filename: String(filename ?? 'attachment'),
      mimeType: String(mime ?? 'application/octet-stream'),
      dataBase64: bytes.toString('base64'),
    },
  ]
}
