/** Comments on blocks and prompts. */

import { randomUUID } from 'node:crypto'
import type { DatabaseSync, SQLInputValue } from 'node:sqlite'
import { type EntityType, type Note, PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import type { Begun } from '../../shared/schemas/began.ts'
import type { NoteInput, NotePatch } from '../../shared/schemas/notes.ts'
import { IN_JSON_IDS, type Libraries, scopeSql } from '../storage/conditions.ts'
import { getDb } from '../storage/database.ts'
import { encryptString } from '../storage/encryption.ts'
import { rowToNote } from '../storage/records.ts'
import { insertRow } from '../storage/rows.ts'
import { stampRow, withTransaction } from '../storage/transactions.ts'
import { assertCanWrite } from '../storage/writeRules.ts'
import { isBesideItem, isLive } from './itemState.ts'
import { settled } from './settled.ts'
import { timeOfEdit } from './timeOfEdit.ts'
import { UnreadableError } from './unreadable.ts'

/** The item's comments, oldest first. */
export function getNotes(
  entityType: EntityType,
  entityId: string,
  libraryId = PERSONAL_LIBRARY_ID,
): Note[] {
  return getDb()
    .prepare(`
      SELECT * FROM notes WHERE entity_type = ? AND entity_id = ? AND workspace_id = ?
      ORDER BY created_at, rowid`)
    .all(entityType, entityId, libraryId)
    .map(rowToNote)
}

export function getNote(id: string, libraryId = PERSONAL_LIBRARY_ID): Note | null {
  const row = getDb()
    .prepare('SELECT * FROM notes WHERE id = ? AND workspace_id = ?')
    .get(id, libraryId)
  return row ? rowToNote(row) : null
}

export function getAllNotes(
  entityType: EntityType,
  libraries: Libraries = PERSONAL_LIBRARY_ID,
): Note[] {
  const scope = scopeSql(libraries)
  return getDb()
    .prepare(`
      SELECT * FROM notes
      WHERE entity_type = ? AND ${scope.sql} AND ${isBesideItem(entityType)}
      ORDER BY created_at, rowid`)
    .all(entityType, ...scope.params)
    .map(rowToNote)
}

/** Null when the library has no such item, or only a deleted one. */
export function createNote(
  entityType: EntityType,
  entityId: string,
  input: NoteInput,
  libraryId = PERSONAL_LIBRARY_ID,
): Note | null {
  const db = getDb()
  if (!isLive(db, entityType, entityId, libraryId)) return null
  const now = new Date().toISOString()
  const note: Note = {
    id: randomUUID(),
    entityType,
    entityId,
    author: normalizeAuthor(input.author),
    content: input.content,
    createdAt: now,
    updatedAt: now,
  }
  withTransaction(db, () => {
    assertCanWrite(db, libraryId)
    db.prepare(`
      INSERT INTO notes (id, workspace_id, entity_type, entity_id, author, content, created_at,
        updated_at)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?)`).run(
      note.id,
      libraryId,
      entityType,
      entityId,
      note.author,
      encryptString(note.content),
      now,
      now,
    )
    stampRow(db, 'notes', note.id)
  })
  return note
}

export function updateNote(
  id: string,
  save: Begun<NotePatch>,
  libraryId = PERSONAL_LIBRARY_ID,
): Note | null {
  const db = getDb()
  const found = getNote(id, libraryId)
  if (!found) return null
  const { libraryId: _library, updatedBy: _device, ...stored } = found
  if (stored.unreadable) {
    throw new UnreadableError(
      "This comment is damaged and can't be read. Delete it and write it again.",
    )
  }
  const patch = settled(save, stored, libraryId)
  const note: Note = {
    ...stored,
    content: patch.content ?? stored.content,
    author: patch.author === undefined ? stored.author : normalizeAuthor(patch.author),
    updatedAt: timeOfEdit(stored.updatedAt),
  }
  withTransaction(db, () => {
    assertCanWrite(db, libraryId)
    db.prepare('UPDATE notes SET content = ?, author = ?, updated_at = ? WHERE id = ?').run(
      encryptString(note.content),
      note.author,
      note.updatedAt,
      id,
    )
    stampRow(db, 'notes', id)
  })
  return note
}

export function deleteNote(id: string, libraryId = PERSONAL_LIBRARY_ID) {
  const db = getDb()
  const found = db.prepare('SELECT 1 FROM notes WHERE id = ? AND workspace_id = ?')
  if (!found.get(id, libraryId)) return
  withTransaction(db, () => {
    assertCanWrite(db, libraryId)
    db.prepare('DELETE FROM notes WHERE id = ?').run(id)
  })
}

/** As `deleteExpectedOutputsForEntities`. */
export function deleteNotesForEntities(entityType: EntityType, entityIds: readonly string[]) {
  getDb()
    .prepare(`
      DELETE FROM notes WHERE entity_type = ? AND entity_id ${IN_JSON_IDS}
        AND workspace_id = (SELECT workspace_id FROM ${entityType}s WHERE id = entity_id)`)
    .run(entityType, JSON.stringify(entityIds))
}

/**
 * To an item that goes on in the place of another: under ids of their own, since the old ones may go
 * on elsewhere. Inside the caller's transaction; `since` leaves out the older ones but for those named.
 */
export function handNotesOn(
  db: DatabaseSync,
  entityType: EntityType,
  fromId: string,
  toId: string,
  since: string,
  named: readonly string[],
) {
  const notes = db
    .prepare(`
      DELETE FROM notes WHERE entity_type = :entityType AND entity_id = :fromId
        AND (updated_at > :since OR id IN (SELECT value FROM json_each(:named)))
        AND workspace_id = (SELECT workspace_id FROM ${entityType}s WHERE id = entity_id)
      RETURNING *`)
    .all({ entityType, fromId, since, named: JSON.stringify(named) }) as Record<
    string,
    SQLInputValue
  >[]
  for (const note of notes) {
    insertRow(db, 'notes', { ...note, id: randomUUID(), entity_id: toId })
  }
}

function normalizeAuthor(author: string | null | undefined): string | null {
  return author?.trim() || null
}
