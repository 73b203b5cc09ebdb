// Comments and expected outputs, which belong to a block or a prompt.

import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { hasAttachment, keepAttachment } from '../../library/attachments.ts'
import { encryptString } from '../../storage/encryption.ts'
import { type ExpectedOutputRow, rowToExpectedOutput } from '../../storage/records.ts'
import { insertRow } from '../../storage/rows.ts'
import { onRollback } from '../../storage/transactions.ts'
import type { Entry } from '../bundle.ts'
import { assertId, assertIdOrNone, assertMembers, textOrNone, timeOf } from './fields.ts'
import { type BundleKind, type ImportTarget, readStored } from './kind.ts'

/**
 * Both lists below select with this condition. An `entity_type` other than 'block' is looked up
 * among the prompts, as `itemOf` does on import. What belongs to a deleted block or prompt stays
 * out.
 */
const OF_LIVE_ITEMS = `workspace_id = :library AND CASE entity_type
    WHEN 'block' THEN entity_id IN (
      SELECT id FROM blocks WHERE workspace_id = :library AND deleted_at IS NULL)
    ELSE entity_id IN (
      SELECT id FROM prompts WHERE workspace_id = :library AND deleted_at IS NULL)
  END`

export const notes: BundleKind = {
  list: 'notes',
  thing: 'note',
  table: 'notes',
  ids: `SELECT rowid AS number FROM notes WHERE ${OF_LIVE_ITEMS} ORDER BY created_at, rowid`,
  // Content that can't be read is reported through the target and, if that returns, written as an
  // empty text.
  entry: (row, target) => ({
    id: row.id,
    entityType: row.entity_type,
    entityId: row.entity_id,
    author: row.author,
    content: readStored(row.content, target),
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  }),
  // Neither the author nor the entity type is checked here: `insert` stores an author that is no
  // text as null, and `itemOf` takes any type but 'block' for a prompt.
  check: (_bundle, source) => (note) => {
    assertId(note.id, 'note id', source)
    assertId(note.entityId, 'note entityId', source)
    assertMembers(note, 'note', { texts: ['content'], times: ['createdAt', 'updatedAt'] })
  },
  texts: ['content'],
  // The ids of blocks and prompts must be in the map before this runs, because a note whose item
  // isn't found there is skipped and not counted.
  insert(target) {
    const { db, library, bundle, ids, summary } = target
    for (const note of bundle.notes) {
      const item = itemOf(note, target)
      if (!item) continue
      insertRow(db, 'notes', {
        id: ids.store('notes', note.id),
        workspace_id: library.id,
        ...item,
        author: textOrNone(note.author),
        content: String(note.content),
        created_at: timeOf(note.createdAt),
        updated_at: timeOf(note.updatedAt),
      })
      summary.notes++
    }
  },
}

/**
 * Unlike notes, these are encrypted by their own `insert`, and `texts` is empty. The attached file
 * travels apart from the entry and is found again by `attachmentRef`.
 */
export const expectedOutputs: BundleKind = {
  list: 'expectedOutputs',
  thing: 'expected output',
  table: 'expected_outputs',
  ids: `SELECT rowid AS number FROM expected_outputs WHERE ${OF_LIVE_ITEMS}
    ORDER BY created_at, rowid`,
  entry(stored, target) {
    const row = stored as ExpectedOutputRow & { attachment_path: string | null }
    const { attachment_path: name, attachment_filename: filename, attachment_mime: mimeType } = row
    // An attachment counts when path, filename and type are all there. If one of them is empty,
    // the row is treated as having none, and nothing is reported as gone.
    const isAttached = name && filename && mimeType
    const isCarried = isAttached && hasAttachment(name)
    // The row's id serves as the file's `ref` and as the entry's `attachmentRef`, which ties the
    // two together. For a missing file the reference is null, though the entry still has the
    // attachment's description.
    if (isCarried) target.carry({ ref: row.id, name, filename, mimeType })
    else if (isAttached) target.gone()
    const content = readStored(row.content, target)
    const { aiTool, aiModel, attachment } = rowToExpectedOutput(stored)
    return {
      id: row.id,
      entityType: row.entity_type,
      entityId: row.entity_id,
      content,
      aiTool,
      aiModel,
      attachment,
      createdAt: row.created_at,
      attachmentRef: isCarried ? row.id : null,
    }
  },
  check: (_bundle, source) => (output) => {
    assertId(output.id, 'expected output id', source)
    assertId(output.entityId, 'expected output entityId', source)
    assertIdOrNone(output.attachmentRef, 'expected output attachmentRef', source)
    // With no texts named, the default leaves `createdAt` as the one member required here. Missing
    // content, tool or model becomes an empty text on insert.
    assertMembers(output, 'expected output', {})
  },
  texts: [],
  insert(target) {
    const { db, library, bundle, ids, summary } = target
    for (const output of bundle.expectedOutputs) {
      const item = itemOf(output, target)
      if (!item) continue
      // The id is settled before the row is built, because the attached file is kept under it as
      // well.
      const id = ids.store('expectedOutputs', output.id)
      insertRow(db, 'expected_outputs', {
        id,
        workspace_id: library.id,
        ...item,
        content: encryptString(textOrNone(output.content) ?? ''),
        ai_tool: textOrNone(output.aiTool) ?? '',
        ai_model: textOrNone(output.aiModel) ?? '',
        ...attachmentColumns(output, id, target),
        created_at: timeOf(output.createdAt),
      })
      summary.expectedOutputs++
    }
  },
}

/**
 * Gives the two columns that tie a row to its item under the item's stored id, or null when the
 * map doesn't know it. Callers skip the entry then.
 */
function itemOf({ entityType, entityId }: Entry, { ids }: ImportTarget) {
  const isBlock = entityType === 'block'
  const id = ids.find(isBlock ? 'blocks' : 'prompts', entityId)
  return id && { entity_type: isBlock ? 'block' : 'prompt', entity_id: id }
}

/**
 * Gives the attachment's columns, or null, which spreads to no columns at all. An output without a
 * reference, or without a description of its attachment, isn't counted as missing; one whose
 * reference has no file is.
 */
function attachmentColumns(output: Entry, id: string, { bundle, summary }: ImportTarget) {
  const { attachment, attachmentRef } = output
  if (!attachmentRef || !isPlainObject(attachment)) return null
  const ref = String(attachmentRef)
  // If two outputs name the same `ref`, the first takes the file and the second is counted as
  // missing.
  const file = bundle.attachments.get(ref)
  if (!file) {
    summary.attachmentsMissing++
    return null
  }
  // A waiting file can be kept once.
  bundle.attachments.delete(ref)
  // Registered before the file is kept, so that a rollback after a failure there also puts the
  // file back and another attempt can find it.
  onRollback(() => bundle.attachments.set(ref, file))
  summary.attachments++
  const filename = textOrNone(attachment.filename) ?? 'attachment'
  // The size is that of the file itself, not the one the entry claims.
  return {
    attachment_filename: filename,
    attachment_mime: textOrNone(attachment.mimeType) ?? 'application/octet-stream',
    attachment_size: file.size,
    attachment_path: keepAttachment(file, id, filename),
  }
}
