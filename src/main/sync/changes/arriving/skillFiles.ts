/**
 * The supporting files of Skills, each a change of its own. One may arrive before its Skill, or
 * before the document that it links to, and then waits in `sync_early_files`.
 */

import { randomUUID } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import { PERSONAL_LIBRARY_ID } from '../../../../shared/items.ts'
import { completeNewestVersion } from '../../../library/prompts/promptVersionCapture.ts'
import {
  intendedPathOf,
  noteFilePathSent,
  settleFilePaths,
} from '../../../library/prompts/skillFilePaths.ts'
import { thisDeviceId } from '../../../storage/device.ts'
import { UNREADABLE, type Unreadable } from '../../../storage/encryption.ts'
import type { Row } from '../../../storage/records.ts'
import { readClock } from '../../../storage/remembered/clocks.ts'
import { insertRow, updateRow } from '../../../storage/rows.ts'
import { rememberedAuthor } from '../belongings/commentAuthors.ts'
import { decryptPayload, encryptPayload } from '../belongings/earlyPayloads.ts'
import {
  hasVersionOf,
  insertVersion,
  skillSnapshot,
  versionsTravel,
} from '../belongings/versions.ts'
import { sendMerged } from '../bothChanged/crossing.ts'
import { joinChanges, laterSave, type Merged, mergeParts } from '../bothChanged/mergeParts.ts'
import { newer, noteApplied, wins } from '../items/clocks.ts'
import { plainRow, plainValue, readItemRow, storedRow } from '../items/columns.ts'
import { KINDS, VERSIONS } from '../items/kinds.ts'
import { noteTimesTold, saveTimes } from '../items/partTimes.ts'
import type { Applied, ChangeMeta, ChangePayload } from '../items/payload.ts'
import { mayComeHere } from '../moved/collisions.ts'
import { wentAlong } from '../moved/movedAway.ts'

/** The most that wait in one library. */
const WAITING_MAX = 5000
/** Files that one computer saved together make one version of their Skill. */
const SAME_SAVE_MS = 2000

const { table } = KINDS.skillFile

/** As `validatePayload` leaves it. */
type FileRow = {
  prompt_id: string
  path: string
  kind: 'text' | 'link'
  content: string | null
  linked_prompt_id: string | null
}

export function applyFileChange(
  db: DatabaseSync,
  libraryId: string,
  payload: ChangePayload,
  meta: ChangeMeta,
): Applied {
  const stored = readItemRow(db, 'skillFile', payload.id)
  const isHere = stored?.workspace_id === libraryId
  if (stored && !isHere && payload.op !== 'delete' && !mayComeHere(db, 'skillFile', stored))
    return 'collision'
  const merged =
    isHere && payload.op !== 'delete' ? merge(db, libraryId, payload, meta, stored) : null
  const wasLastHere =
    readClock(db, libraryId, 'skillFile', payload.id)?.deviceId === thisDeviceId(db)
  const isNewest = wins(db, libraryId, payload, meta)
  if (payload.op === 'delete') {
    return isNewest ? deleteFile(db, libraryId, payload, meta, isHere ? stored : null) : 'outranked'
  }
  const row = payload.row as FileRow
  if (stored && stored.prompt_id !== row.prompt_id) return 'rejected'
  const parents = findParents(db, libraryId, row, meta)
  if (parents === 'missing') {
    return isNewest ? keepUntilParentArrives(db, libraryId, payload, meta) : 'outranked'
  }
  if (parents !== 'here') return parents

  // What comes back as it was is no edit.
  const author = stored ? null : rememberedAuthor(db, libraryId, payload)
  const hasNewText =
    author === null &&
    row.kind === 'text' &&
    row.content !== textOf(stored) &&
    (!stored || bringsText(payload))
  const makesVersions = !versionsTravel(libraryId, payload)
  const change =
    merged && (merged.kept || !isNewest)
      ? {
          ...payload.row,
          ...merged.kept,
          updated_at: laterSave(stored!.updated_at, payload.row.updated_at),
        }
      : payload.row
  if (!isNewest) {
    if (isHere && hasNewText && makesVersions) insertFileVersion(db, libraryId, payload, meta)
    if (merged) saveTimes(db, libraryId, payload.id, merged.times)
    if (!merged?.taken) return 'outranked'
  }
  if (!stored || !isHere || isOther(stored, change)) {
    const isNewSave = makesVersions && author === null && beginSave(db, row.prompt_id, meta)
    const values = {
      ...storedRow(KINDS.skillFile, change),
      workspace_id: libraryId,
      ...(isNewest && { updated_by: author ?? meta.deviceId, updated_via: payload.via }),
    }
    if (stored) updateRow(db, table, payload.id, values)
    else insertRow(db, table, { id: payload.id, ...values })
    if (isNewest && hasNewText && makesVersions) insertFileVersion(db, libraryId, payload, meta)
    if (isNewSave) deriveSkillVersion(db, row.prompt_id, payload.via, meta)
  }
  noteFilePathSent(db, libraryId, payload.id, String(change.path))
  if (isNewest) noteApplied(db, libraryId, payload, meta, merged ?? {})
  if (merged) saveTimes(db, libraryId, payload.id, merged.times)
  else noteTimesTold(db, libraryId, { ...payload, kind: 'skillFile' }, meta)
  if (wasLastHere && (merged?.kept || !isNewest)) sendMerged(db, libraryId, payload)
  settleFilePaths(db, libraryId, row.prompt_id)
  return 'applied'
}

/** A file that one computer renames while another one writes in it keeps both. */
function merge(
  db: DatabaseSync,
  libraryId: string,
  payload: ChangePayload,
  meta: ChangeMeta,
  stored: Row,
): Merged | null {
  const [id, path] = [payload.id, String(stored.path)]
  const here = { ...stored, path: intendedPathOf(db, libraryId, { id, path }) }
  return mergeParts(db, libraryId, { ...payload, kind: 'skillFile' }, meta, here)
}

/** Whether the line is the first to tell its text, and not only carries it along. */
function bringsText({ changedAt, changedFrom }: ChangePayload): boolean {
  return !changedAt || Object.hasOwn(changedFrom ?? {}, 'text')
}

/** For a prompt that has just come: the files that waited for it, as their Skill or as their document. */
export function placeEarlyFiles(db: DatabaseSync, libraryId: string, promptId: string) {
  const waiting = db
    .prepare(`
      SELECT file_id AS id, meta, payload FROM sync_early_files
      WHERE library_id = :libraryId AND (prompt_id = :promptId OR linked_prompt_id = :promptId)
      ORDER BY rowid`)
    .all({ libraryId, promptId }) as { id: string; meta: string; payload: string }[]
  for (const { id } of waiting) forgetWaiting(db, libraryId, id)
  for (const { meta, payload } of waiting) {
    const change = decryptPayload(payload)
    if (change) applyFileChange(db, libraryId, change, JSON.parse(meta))
  }
}

/** Whether a change concerns Skill files: older versions passed over these. */
export function isSkillFileChange({ kind, row }: ChangePayload): boolean {
  if (kind === 'skillFile') return true
  return kind === 'version' && (row.item === 'promptFile' || typeof row.files === 'string')
}

function deleteFile(
  db: DatabaseSync,
  libraryId: string,
  payload: ChangePayload,
  meta: ChangeMeta,
  stored: Row | null,
): Applied {
  const waiting = waitingStamp(db, libraryId, payload.id)
  if (waiting && newer({ ...meta, seed: 0 }, waiting)) forgetWaiting(db, libraryId, payload.id)
  if (stored && !wentAlong(db, libraryId, stored, meta)) {
    const skillId = String(stored.prompt_id)
    // In the personal library, whoever deletes a file sends the new version of its Skill.
    const isNewSave = libraryId !== PERSONAL_LIBRARY_ID && beginSave(db, skillId, meta)
    db.prepare(`DELETE FROM ${table} WHERE id = ?`).run(payload.id)
    db.prepare('DELETE FROM sync_file_paths WHERE library_id = ? AND file_id = ?').run(
      libraryId,
      payload.id,
    )
    settleFilePaths(db, libraryId, skillId)
    if (isNewSave) deriveSkillVersion(db, skillId, payload.via, meta)
  }
  noteApplied(db, libraryId, payload, meta)
  return 'applied'
}

type Parents = 'here' | 'missing' | Extract<Applied, 'skipped' | 'collision' | 'rejected'>

function findParents(
  db: DatabaseSync,
  libraryId: string,
  { prompt_id: skillId, linked_prompt_id: documentId }: FileRow,
  meta: ChangeMeta,
): Parents {
  const skill = readItemRow(db, 'prompt', skillId)
  const isElsewhere = skill !== null && skill.workspace_id !== libraryId
  if (isElsewhere && skill.deleted_at === null) return 'collision'
  if (!skill || isElsewhere) return isGone(db, libraryId, skillId, meta) ? 'skipped' : 'missing'
  if (skill.format !== 'standard') return 'rejected'
  if (documentId === null) return 'here'

  // One that has moved to another library meanwhile is shown as a missing link, as everywhere.
  const document = readItemRow(db, 'prompt', documentId)
  if (document) return document.format === 'markdown' ? 'here' : 'rejected'
  if (readItemRow(db, 'block', documentId)) return 'rejected'
  return isGone(db, libraryId, documentId, meta) ? 'here' : 'missing'
}

/** Whether a prompt was here and is gone for good. A change made after that shows that it came back. */
function isGone(db: DatabaseSync, libraryId: string, promptId: string, meta: ChangeMeta): boolean {
  const clock = readClock(db, libraryId, 'prompt', promptId)
  return clock !== null && !newer({ ...meta, seed: 0 }, clock)
}

function textOf(stored: Row | null): unknown {
  return stored && plainValue(KINDS.skillFile, 'content', stored.content)
}

/** What was only sent again changes nothing, or everything would read as changed by one computer. */
function isOther(stored: Row, row: ChangePayload['row']): boolean {
  const here = plainRow(KINDS.skillFile, stored)
  return here === UNREADABLE || Object.keys(here).some((column) => here[column] !== row[column])
}

function insertFileVersion(
  db: DatabaseSync,
  libraryId: string,
  { id: fileId, row, via }: ChangePayload,
  { deviceId, ts }: ChangeMeta,
) {
  const isThere = db
    .prepare(`
      SELECT 1 FROM prompt_file_versions WHERE file_id = ? AND author_id = ? AND created_at = ?`)
    .get(fileId, deviceId, ts)
  if (isThere) return
  const { prompt_id: itemId, content, bytes } = row
  insertVersion(
    db,
    'promptFile',
    {
      id: randomUUID(),
      itemId: String(itemId),
      fields: { file_id: fileId, content, bytes, created_at: ts },
      aiAssist: null,
      authorId: deviceId,
      via,
      copied: false,
    },
    libraryId,
  )
}

/** Before a file changes: whether that is a save of its own, or belongs to the one that made the newest version. */
function beginSave(db: DatabaseSync, skillId: string, { deviceId, ts }: ChangeMeta): boolean {
  const newest = db
    .prepare(`
      SELECT author_id AS authorId, created_at AS at FROM prompt_versions WHERE prompt_id = ?
      ORDER BY created_at DESC, rowid DESC LIMIT 1`)
    .get(skillId)
  if (newest?.authorId === deviceId) {
    const passed = Date.parse(ts) - Date.parse(String(newest.at))
    if (passed >= 0 && passed <= SAME_SAVE_MS) return false
  }
  completeNewestVersion(db, skillId, ts)
  return true
}

/** A change of a file is a change of its Skill. */
function deriveSkillVersion(
  db: DatabaseSync,
  skillId: string,
  via: ChangePayload['via'],
  meta: ChangeMeta,
) {
  if (hasVersionOf(db, 'prompt', skillId, meta)) return
  const words = wordsAt(db, skillId, meta.ts)
  // A version without its words would only push down the last one that can be read.
  if (!words || words === UNREADABLE) return
  const fields = { ...words, files: null, created_at: meta.ts }
  const origin = { aiAssist: null, authorId: meta.deviceId, via, copied: false }
  insertVersion(db, 'prompt', { id: randomUUID(), itemId: skillId, fields, ...origin })
}

/** What a Skill said when a file was changed. The change may arrive after later ones of the Skill. */
function wordsAt(
  db: DatabaseSync,
  skillId: string,
  ts: string,
): Record<string, unknown> | Unreadable | null {
  const before = db
    .prepare(`
      SELECT * FROM prompt_versions WHERE prompt_id = :skillId AND created_at < :ts
        AND EXISTS (SELECT 1 FROM prompt_versions WHERE prompt_id = :skillId AND created_at > :ts)
      ORDER BY created_at DESC, rowid DESC LIMIT 1`)
    .get({ skillId, ts })
  if (before) return plainRow(VERSIONS.prompt, before)
  const stored = readItemRow(db, 'prompt', skillId)
  const skill = stored && plainRow(KINDS.prompt, stored)
  if (!skill || skill === UNREADABLE || skill.skill === null) return skill
  return { ...skill, skill: skillSnapshot(String(skill.description), String(skill.skill)) }
}

function keepUntilParentArrives(
  db: DatabaseSync,
  libraryId: string,
  payload: ChangePayload,
  meta: ChangeMeta,
): Applied {
  const waiting = readWaiting(db, libraryId, payload.id)
  const count = db.prepare('SELECT count(*) AS files FROM sync_early_files WHERE library_id = ?')
  if (!waiting && Number(count.get(libraryId)?.files) >= WAITING_MAX) return 'skipped'
  const arriving = { payload: { ...payload, kind: 'skillFile' as const }, meta }
  const isNewest = !waiting || newer({ ...meta, seed: 0 }, { ...waiting.meta, seed: 0 })
  const [first, second] = isNewest ? [arriving, waiting] : [waiting, arriving]
  const joined = second ? joinChanges(first, second) : payload
  const { prompt_id: skillId, linked_prompt_id: documentId } = joined.row as FileRow
  db.prepare(`
    INSERT OR REPLACE INTO sync_early_files
      (library_id, file_id, prompt_id, linked_prompt_id, device_id, ts, meta, payload)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?)`).run(
    libraryId,
    payload.id,
    skillId,
    documentId,
    first.meta.deviceId,
    first.meta.ts,
    JSON.stringify(first.meta),
    encryptPayload(joined),
  )
  return 'applied'
}

/** Null also for one that can't be read any more. */
function readWaiting(db: DatabaseSync, libraryId: string, fileId: string) {
  const row = db
    .prepare('SELECT meta, payload FROM sync_early_files WHERE library_id = ? AND file_id = ?')
    .get(libraryId, fileId) as { meta: string; payload: string } | undefined
  const payload = row && decryptPayload(row.payload)
  if (!payload) return null
  return {
    payload: { ...payload, kind: 'skillFile' as const },
    meta: JSON.parse(row.meta) as ChangeMeta,
  }
}

function waitingStamp(db: DatabaseSync, libraryId: string, fileId: string) {
  const row = db
    .prepare(`
      SELECT ts, device_id AS deviceId FROM sync_early_files WHERE library_id = ? AND file_id = ?`)
    .get(libraryId, fileId) as { ts: string; deviceId: string } | undefined
  return row ? { ...row, seed: 0 } : null
}

function forgetWaiting(db: DatabaseSync, libraryId: string, fileId: string) {
  db.prepare('DELETE FROM sync_early_files WHERE library_id = ? AND file_id = ?').run(
    libraryId,
    fileId,
  )
}
