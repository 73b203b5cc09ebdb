/** What an AI tool gave, or should give, for a block or a prompt. They are never changed in place. */

import { randomUUID } from 'node:crypto'
import { AppError } from '../../shared/errors.ts'
import {
  type EntityType,
  type ExpectedOutput,
  type Library,
  PERSONAL_LIBRARY_ID,
} from '../../shared/items.ts'
import { MAX_EXPECTED_OUTPUT_ATTACHMENT_BYTES } from '../../shared/libraries.ts'
import type { ExpectedOutputInput } from '../../shared/schemas/expectedOutputs.ts'
import { IN_JSON_IDS, type Libraries, scopeSql } from '../storage/conditions.ts'
import { getDb } from '../storage/database.ts'
import { encryptString, UNREADABLE } from '../storage/encryption.ts'
import { LibraryRuleError } from '../storage/libraries.ts'
import { type ExpectedOutputRow, rowToExpectedOutput } from '../storage/records.ts'
import { stampRow, withTransaction } from '../storage/transactions.ts'
import { assertCanWrite, teamAttachmentTooLargeMessage } from '../storage/writeRules.ts'
import { deleteAttachmentsOnCommit, readAttachment, writeAttachment } from './attachments.ts'
import { isBesideItem, isLive } from './itemState.ts'

class AttachmentTooLargeError extends AppError {
  constructor() {
    super(400, `Attachment exceeds the ${MAX_EXPECTED_OUTPUT_ATTACHMENT_BYTES / 1024 ** 2}MB limit`)
  }
}

/** The item's expected outputs, newest first. */
export function getExpectedOutputs(
  entityType: EntityType,
  entityId: string,
  libraryId = PERSONAL_LIBRARY_ID,
): ExpectedOutput[] {
  return outputRows(entityType, entityId, libraryId).map(rowToExpectedOutput)
}

export function getExpectedOutput(
  id: string,
  libraryId = PERSONAL_LIBRARY_ID,
): ExpectedOutput | null {
  const row = findOutput(id, libraryId)
  return row ? rowToExpectedOutput(row) : null
}

export function getAllExpectedOutputs(
  entityType: EntityType,
  libraries: Libraries = PERSONAL_LIBRARY_ID,
): ExpectedOutput[] {
  const scope = scopeSql(libraries)
  return getDb()
    .prepare(`
      SELECT * FROM expected_outputs
      WHERE entity_type = ? AND ${scope.sql} AND ${isBesideItem(entityType)}
      ORDER BY created_at DESC, rowid DESC`)
    .all(entityType, ...scope.params)
    .map(rowToExpectedOutput)
}

/** Null when the library has no such item, or only a deleted one. */
export function createExpectedOutput(
  entityType: EntityType,
  entityId: string,
  input: ExpectedOutputInput,
  libraryId = PERSONAL_LIBRARY_ID,
): ExpectedOutput | null {
  const db = getDb()
  if (!isLive(db, entityType, entityId, libraryId)) return null
  const row: StoredOutput = {
    id: randomUUID(),
    workspace_id: libraryId,
    entity_type: entityType,
    entity_id: entityId,
    content: encryptString(input.content),
    ai_tool: input.aiTool,
    ai_model: input.aiModel,
    ...NO_ATTACHMENT,
    created_at: new Date().toISOString(),
  }
  withTransaction(db, () => {
    const library = assertCanWrite(db, libraryId)
    if (input.attachment) {
      const { filename, mimeType, dataBase64 } = input.attachment
      const bytes = fileBytes(dataBase64)
      assertAttachmentFitsLibrary(library, bytes.length)
      if (bytes.length > MAX_EXPECTED_OUTPUT_ATTACHMENT_BYTES) throw new AttachmentTooLargeError()
      row.attachment_path = writeAttachment(bytes, row.id, filename)
      row.attachment_filename = filename
      row.attachment_mime = mimeType
      row.attachment_size = bytes.length
    }
    insertOutput(row)
    stampRow(db, 'expected_outputs', row.id)
  })
  return rowToExpectedOutput(row)
}

/** An app may send a file as browsers give it, behind "data:image/png;base64,". */
function fileBytes(sent: string): Buffer {
  const data = sent.slice(/^data:[^,]{0,200},/.exec(sent)?.[0].length ?? 0)
  const end = data.includes('=') ? data.indexOf('=') : data.length
  // Such signs would be passed over, and leave a damaged file: a model likes to write "..." for the rest.
  // What follows an "=", as where two pieces were put together, would be left out.
  if (/[^\w+/\r\n-]/.test(data.slice(0, end)) || /[^=\r\n]/.test(data.slice(end))) {
    throw new AppError(400, 'attachment.dataBase64: must be the whole file in Base64')
  }
  return Buffer.from(data, 'base64')
}

/** The attachment as the person added it; null when the output has none or its file is missing. */
export function getExpectedOutputAttachment(
  id: string,
  libraryId = PERSONAL_LIBRARY_ID,
): { data: Buffer; filename: string; mimeType: string } | null {
  const row = findOutput(id, libraryId)
  if (!row?.attachment_path || !row.attachment_filename || !row.attachment_mime) return null
  const data = readAttachment(row.attachment_path)
  if (data === UNREADABLE) {
    throw new AppError(500, `"${row.attachment_filename}" is damaged and can't be read.`)
  }
  return data && { data, filename: row.attachment_filename, mimeType: row.attachment_mime }
}

export function deleteExpectedOutput(id: string, libraryId = PERSONAL_LIBRARY_ID) {
  const db = getDb()
  const row = findOutput(id, libraryId)
  if (!row) return
  withTransaction(db, () => {
    assertCanWrite(db, libraryId)
    db.prepare('DELETE FROM expected_outputs WHERE id = ?').run(id)
    deleteFiles([row])
  })
}

/**
 * For the removal of items for good, inside its transaction. What another library has for an item that
 * is on its way there stays.
 */
export function deleteExpectedOutputsForEntities(
  entityType: EntityType,
  entityIds: readonly string[],
) {
  const rows = getDb()
    .prepare(`
      DELETE FROM expected_outputs WHERE entity_type = ? AND entity_id ${IN_JSON_IDS}
        AND workspace_id = (SELECT workspace_id FROM ${entityType}s WHERE id = entity_id)
      RETURNING attachment_path`)
    .all(entityType, JSON.stringify(entityIds))
  deleteFiles(rows as StoredFile[])
}

/** Inside the caller's transaction. */
export function deleteExpectedOutputs(ids: readonly string[]) {
  const rows = getDb()
    .prepare(`DELETE FROM expected_outputs WHERE id ${IN_JSON_IDS} RETURNING attachment_path`)
    .all(JSON.stringify(ids))
  deleteFiles(rows as StoredFile[])
}

/** For the removal of a library, inside its transaction. Those of the kept items stay. */
export function deleteExpectedOutputsOfLibrary(libraryId: string, keptIds: readonly string[] = []) {
  const rows = getDb()
    .prepare(`
      DELETE FROM expected_outputs WHERE workspace_id = ? AND NOT entity_id ${IN_JSON_IDS}
      RETURNING attachment_path`)
    .all(libraryId, JSON.stringify(keptIds))
  deleteFiles(rows as StoredFile[])
}

/** For the copy of an item, inside its transaction. A file that is gone or damaged is left out. */
export function copyExpectedOutputs(
  entityType: EntityType,
  sourceId: string,
  copyId: string,
  libraryId: string,
  at: string,
) {
  for (const source of outputRows(entityType, sourceId, libraryId).reverse()) {
    const id = randomUUID()
    const bytes = source.attachment_path === null ? null : readAttachment(source.attachment_path)
    const attachment =
      bytes === null || bytes === UNREADABLE
        ? NO_ATTACHMENT
        : { attachment_path: writeAttachment(bytes, id, source.attachment_filename ?? '') }
    insertOutput({ ...source, id, entity_id: copyId, created_at: at, ...attachment })
  }
}

/** A team library may allow less than the largest attachment; the personal one has no limit of its own. */
export function assertAttachmentFitsLibrary(library: Library, bytes: number) {
  const limit = library.settings.attachmentMaxBytes
  if (library.kind === 'team' && bytes > limit) {
    throw new LibraryRuleError(413, teamAttachmentTooLargeMessage(limit), 'ATTACHMENT_TOO_LARGE')
  }
}

type StoredFile = { attachment_path: string | null }
type StoredOutput = ExpectedOutputRow & StoredFile & { workspace_id: string }

const NO_ATTACHMENT = {
  attachment_filename: null,
  attachment_mime: null,
  attachment_size: null,
  attachment_path: null,
}

function findOutput(id: string, libraryId: string): StoredOutput | undefined {
  return getDb()
    .prepare('SELECT * FROM expected_outputs WHERE id = ? AND workspace_id = ?')
    .get(id, libraryId) as StoredOutput | undefined
}

function outputRows(entityType: EntityType, entityId: string, libraryId: string): StoredOutput[] {
  return getDb()
    .prepare(`
      SELECT * FROM expected_outputs WHERE entity_type = ? AND entity_id = ? AND workspace_id = ?
      ORDER BY created_at DESC, rowid DESC`)
    .all(entityType, entityId, libraryId) as StoredOutput[]
}

function insertOutput(row: StoredOutput) {
  getDb()
    .prepare(`
      INSERT INTO expected_outputs (id, workspace_id, entity_type, entity_id, content, ai_tool,
        ai_model, attachment_filename, attachment_mime, attachment_size, attachment_path, created_at)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`)
    .run(
      row.id,
      row.workspace_id,
      row.entity_type,
      row.entity_id,
      row.content,
      row.ai_tool,
      row.ai_model,
      row.attachment_filename,
      row.attachment_mime,
      row.attachment_size,
      row.attachment_path,
      row.created_at,
    )
}

function deleteFiles(rows: readonly StoredFile[]) {
  deleteAttachmentsOnCommit(rows.flatMap((row) => row.attachment_path ?? []))
}
