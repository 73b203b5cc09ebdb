/**
 * History reaches other computers in two ways. In the personal library the versions themselves
 * travel, so that a person has the same history everywhere. In a team library each computer makes
 * a version of every change that it applies, and of every change that lost against a newer one:
 * whoever edits at the same time, nobody's text is gone.
 */

import { randomUUID } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import { PERSONAL_LIBRARY_ID } from '../../../../shared/items.ts'
import { parseJson } from '../../../../shared/json/parseJson.ts'
import { completeNewestVersion } from '../../../library/prompts/promptVersionCapture.ts'
import { thisDeviceId } from '../../../storage/device.ts'
import { UNREADABLE, type Unreadable } from '../../../storage/encryption.ts'
import type { Row } from '../../../storage/records.ts'
import { readClock } from '../../../storage/remembered/clocks.ts'
import { insertRow } from '../../../storage/rows.ts'
import { isOwnDeviceId } from '../../store/deviceId.ts'
import { plainRow, plainValue, readItemRow, storedRow, storedValue } from '../items/columns.ts'
import { isVersionKind, KINDS, type Kind, VERSIONS, type VersionKind } from '../items/kinds.ts'
import { bringsWords, timeOfWords } from '../items/partTimes.ts'
import type { Applied, ChangeMeta, ChangePayload } from '../items/payload.ts'
import { skillSnapshotFileVersionIds } from '../items/skillChecks.ts'
import { decryptPayload, encryptPayload } from './earlyPayloads.ts'

type VersionedKind = 'block' | 'prompt'

/** In `copied`, for the words of somebody who hasn't been heard yet: another computer passed them on. */
const STANDS_IN = 2

/** Whether an item's versions come by themselves, so that none is made of its changes. */
export function versionsTravel(libraryId: string, { history }: ChangePayload): boolean {
  return libraryId === PERSONAL_LIBRARY_ID && history === 'sent'
}

// Versions made here, of changes that come from elsewhere

/** Whether an applied change is worth a version. A text here that can't be read counts as another. */
export function wordsDiffer(payload: ChangePayload, before: Row): boolean {
  const kind: Kind = KINDS[payload.kind as VersionedKind]
  return (kind.versioned ?? []).some(
    (column) =>
      Object.hasOwn(payload.row, column) &&
      plainValue(kind, column, before[column]) !== payload.row[column],
  )
}

/**
 * Keeps the words of a change that comes without its versions, at the time when they were written. Whoever only passes
 * them on stands in for who wrote them, until that one is heard.
 */
export function captureVersion(
  db: DatabaseSync,
  payload: ChangePayload,
  meta: Pick<ChangeMeta, 'deviceId' | 'ts'>,
) {
  const { kind, id: itemId, aiAssist, via } = payload
  if (kind !== 'block' && kind !== 'prompt') return
  const ts = timeOfWords(payload, meta)
  const fields = versionFields(payload, ts)
  const isPassedOn = !bringsWords(payload)
  const isSame = (version: Row) => sameWords(VERSIONS[kind], version, fields)
  // Earlier builds kept it at the time of its line.
  const ofTime = 'author_id = ? AND created_at IN (?, ?)'
  if (versionsOf(db, kind, itemId, ofTime, meta.deviceId, ts, meta.ts).some(isSame)) return
  // Or its own words, from before it joined again under new keys.
  if (isPassedOn || isOwnDeviceId(meta.deviceId)) {
    const versions = versionsOf(db, kind, itemId)
    if (versions.some(isSame) || (isPassedOn && areTold(kind, fields, versions))) return
  }
  if (kind === 'prompt') completeNewestVersion(db, itemId, ts)
  insertVersion(db, kind, {
    id: randomUUID(),
    itemId,
    fields,
    aiAssist,
    authorId: meta.deviceId,
    via,
    copied: isPassedOn && STANDS_IN,
  })
  if (!isPassedOn) removeStandIns(db, kind, itemId)
}

/** Whether their authors' versions have each of these words: some may have been joined from two changes. */
function areTold(
  kind: VersionedKind,
  fields: Readonly<Record<string, unknown>>,
  versions: readonly Row[],
): boolean {
  const told = versions.filter(({ copied }) => copied !== STANDS_IN)
  return VERSIONS[kind].compared.every((column) =>
    told.some((version) => hasWord(VERSIONS[kind], column, version, fields)),
  )
}

function removeStandIns(db: DatabaseSync, kind: VersionedKind, itemId: string) {
  const standIns = versionsOf(db, kind, itemId, `copied = ${STANDS_IN}`)
  if (standIns.length === 0) return
  const versions = versionsOf(db, kind, itemId)
  for (const version of standIns) {
    const isTold = areTold(kind, plainWords(kind, version), versions)
    if (isTold && handFilesOn(db, kind, version)) removeVersion(db, kind, version)
  }
}

/** The files that a Skill had then may stand in no other version: they go to that of the same words before it. */
function handFilesOn(db: DatabaseSync, kind: VersionedKind, standIn: Row): boolean {
  const { files, prompt_id: promptId, created_at: at } = standIn
  if (!files) return true
  const before = `copied <> ${STANDS_IN} AND created_at <= ? ORDER BY created_at DESC, rowid DESC`
  const [last] = versionsOf(db, kind, String(promptId), before, String(at))
  if (!last || last.files || !sameWords(VERSIONS[kind], last, plainWords(kind, standIn)))
    return false
  db.prepare('UPDATE prompt_versions SET files = ? WHERE id = ?').run(files, last.id!)
  return true
}

function removeVersion(db: DatabaseSync, kind: VersionedKind, { id }: Row) {
  db.prepare(`DELETE FROM ${VERSIONS[kind].table} WHERE id = ?`).run(id!)
}

/** Whether a change that gives way to a newer one may have words that only the item's history can keep. */
export function isForHistory(
  db: DatabaseSync,
  libraryId: string,
  payload: ChangePayload,
  ts: string,
): boolean {
  const { kind, id, op, changedAt } = payload
  if (op === 'delete' || (kind !== 'block' && kind !== 'prompt')) return false
  if (versionsTravel(libraryId, payload)) return false
  if (changedAt) return true
  // Older versions don't say of what they only send again that it is no edit. It may have the time of the save, and
  // the version that of the line, which is a moment later.
  const until = new Date(Date.parse(ts) + MOMENT_MS).toISOString()
  const fields = versionFields(payload, '')
  return !versionsOf(db, kind, id, `copied <> ${STANDS_IN} AND created_at <= ?`, until).some(
    (version) => sameWords(VERSIONS[kind], version, fields),
  )
}

const MOMENT_MS = 1000

/** Whether another computer wrote the item's newest words. */
export function isByOther(db: DatabaseSync, kind: VersionedKind, itemId: string): boolean {
  const newest = versionsOf(db, kind, itemId, 'TRUE ORDER BY created_at DESC, rowid DESC LIMIT 1')
  return newest.some(({ author_id: by }) => by !== null && by !== thisDeviceId(db))
}

/** Whether the item's history has the words of a change already, whoever wrote them. */
export function historyHas(db: DatabaseSync, payload: ChangePayload): boolean {
  const kind = payload.kind as VersionedKind
  const fields = versionFields(payload, '')
  return versionsOf(db, kind, payload.id).some((version) =>
    sameWords(VERSIONS[kind], version, fields),
  )
}

/**
 * The same for those of a version that is to be stored, which takes the place of what stood in for it. Files have their
 * versions by others' ids.
 */
export function historyHasVersion(db: DatabaseSync, table: string, version: Row): boolean {
  const kind = (['block', 'prompt'] as const).find((kind) => VERSIONS[kind].table === table)
  if (!kind) return false
  const fields = plainWords(kind, version)
  const versions = versionsOf(db, kind, String(version[VERSIONS[kind].parent]))
  const same = versions.filter((stored) => sameWords(VERSIONS[kind], stored, fields))
  const standIns = same.filter(({ copied, files }) => copied === STANDS_IN && !files)
  for (const standIn of standIns) removeVersion(db, kind, standIn)
  return standIns.length < same.length
}

function plainWords(kind: VersionedKind, version: Row): Record<string, unknown> {
  const { compared } = VERSIONS[kind]
  return Object.fromEntries(
    compared.map((column) => [column, plainValue(VERSIONS[kind], column, version[column])]),
  )
}

function versionsOf(
  db: DatabaseSync,
  kind: VersionedKind,
  itemId: string,
  condition = 'TRUE',
  ...values: string[]
): Row[] {
  const { table, parent } = VERSIONS[kind]
  return db
    .prepare(`SELECT * FROM ${table} WHERE ${parent} = ? AND ${condition}`)
    .all(itemId, ...values)
}

/** Whether a version of this very change is there. */
export function hasVersionOf(
  db: DatabaseSync,
  kind: VersionedKind,
  itemId: string,
  { deviceId, ts }: Pick<ChangeMeta, 'deviceId' | 'ts'>,
): boolean {
  const { table, parent } = VERSIONS[kind]
  const version = db.prepare(`
    SELECT 1 FROM ${table} WHERE ${parent} = ? AND author_id = ? AND created_at = ?`)
  return version.get(itemId, deviceId, ts) !== undefined
}

function versionFields({ kind, row }: ChangePayload, ts: string) {
  const fields: Record<string, unknown> = { created_at: ts }
  for (const column of Object.keys(VERSIONS[kind as VersionedKind].columns)) {
    if (column !== 'created_at') fields[column] = row[column]
  }
  if (typeof fields.skill === 'string') {
    fields.skill = skillSnapshot(row.description as string, fields.skill)
  }
  return fields
}

/** A version keeps the description of a Skill with its fields. */
export function skillSnapshot(description: string, skill: string): string {
  return JSON.stringify({ description, fields: parseJson(skill) ?? null })
}

// Versions that travel

export function captureVersionChange(
  db: DatabaseSync,
  libraryId: string,
  id: string,
): ChangePayload | Unreadable | null {
  if (libraryId !== PERSONAL_LIBRARY_ID) return null
  for (const [item, version] of Object.entries(VERSIONS)) {
    const stored = db.prepare(`SELECT * FROM ${version.table} WHERE id = ?`).get(id)
    if (!stored) continue
    const itemId = String(stored[version.parent])
    if (readItemRow(db, version.itemKind, itemId)?.workspace_id !== libraryId) return null
    const fields = plainRow(version, stored)
    if (fields === UNREADABLE) return UNREADABLE
    const { ai_provider: provider, ai_model: model } = stored
    return {
      kind: 'version',
      op: 'upsert',
      id,
      row: { item, itemId, ...fields },
      via: stored.via === 'ai-app' ? 'ai-app' : 'app',
      aiAssist:
        typeof provider === 'string' && typeof model === 'string' ? { provider, model } : null,
    }
  }
  return null
}

export function applyVersion(
  db: DatabaseSync,
  libraryId: string,
  payload: ChangePayload,
  { deviceId, ownMember }: Pick<ChangeMeta, 'deviceId' | 'ownMember'>,
): Applied {
  const { item, itemId, ...fields } = payload.row
  if (libraryId !== PERSONAL_LIBRARY_ID || !ownMember) return 'skipped'
  if (!isVersionKind(item) || typeof itemId !== 'string') return 'skipped'
  const { itemKind } = VERSIONS[item]
  const row = readItemRow(db, itemKind, itemId)
  if (!row || (row.workspace_id !== libraryId && row.deleted_at !== null)) {
    // Older than the item's last change, it belongs to one that is gone for good.
    const clock = readClock(db, libraryId, itemKind, itemId)
    if (clock && String(fields.created_at) <= clock.ts) return 'skipped'
    return keepEarlyVersion(db, libraryId, payload, deviceId)
  }
  if (row.workspace_id !== libraryId) return 'collision'

  const files = typeof fields.files === 'string' ? skillSnapshotFileVersionIds(fields.files) : null
  if (files?.some((versionId) => !hasFileVersion(db, versionId))) {
    return keepEarlyVersion(db, libraryId, payload, deviceId)
  }
  if (!versionHeld(db, payload.id)) {
    const { id, aiAssist, via } = payload
    const origin = { aiAssist, authorId: deviceId, via, copied: true }
    insertVersion(db, item, { id, itemId, fields, ...origin }, libraryId)
    if (item !== 'promptFile') removeDouble(db, item, itemId, fields, deviceId)
  } else if (files) {
    db.prepare('UPDATE prompt_versions SET files = ? WHERE id = ? AND files IS NULL').run(
      storedValue(VERSIONS.prompt, 'files', fields.files),
      payload.id,
    )
  }
  if (item === 'promptFile') placeEarlyVersions(db, libraryId, itemId)
  return 'applied'
}

/** For an item, or a version of a Skill's file, that has just come: the versions that waited for it. */
export function placeEarlyVersions(db: DatabaseSync, libraryId: string, itemId: string) {
  const waiting = db
    .prepare(`
      SELECT version_id AS id, device_id AS deviceId, payload FROM sync_early_versions
      WHERE library_id = ? AND item_id = ? ORDER BY rowid`)
    .all(libraryId, itemId) as { id: string; deviceId: string; payload: string }[]
  const remove = db.prepare(`
    DELETE FROM sync_early_versions WHERE library_id = ? AND version_id = ?`)
  for (const { id } of waiting) remove.run(libraryId, id)
  for (const { deviceId, payload } of waiting) {
    const version = decryptPayload(payload)
    if (version) applyVersion(db, libraryId, version, { deviceId, ownMember: true })
  }
}

export function versionHeld(db: DatabaseSync, id: string): boolean {
  return Object.values(VERSIONS).some(
    ({ table }) => db.prepare(`SELECT 1 FROM ${table} WHERE id = ?`).get(id) !== undefined,
  )
}

function hasFileVersion(db: DatabaseSync, id: string): boolean {
  return db.prepare('SELECT 1 FROM prompt_file_versions WHERE id = ?').get(id) !== undefined
}

function keepEarlyVersion(
  db: DatabaseSync,
  libraryId: string,
  payload: ChangePayload,
  deviceId: string,
): Applied {
  db.prepare('INSERT OR REPLACE INTO sync_early_versions VALUES (?, ?, ?, ?, ?)').run(
    libraryId,
    payload.id,
    String(payload.row.itemId),
    deviceId,
    encryptPayload(payload),
  )
  return 'applied'
}

/** This computer may have made a version of the same save before the real one came. */
function removeDouble(
  db: DatabaseSync,
  kind: VersionedKind,
  itemId: string,
  fields: Record<string, unknown>,
  deviceId: string,
) {
  const { table, parent } = VERSIONS[kind]
  const twin = db
    .prepare(`
      SELECT * FROM ${table}
      WHERE ${parent} = ? AND author_id = ? AND copied = 0 AND created_at >= ?
      ORDER BY created_at, rowid`)
    .all(itemId, deviceId, String(fields.created_at))
    .find((version) => sameWords(VERSIONS[kind], version, fields))
  if (twin) removeVersion(db, kind, twin)
}

function sameWords(kind: VersionKind, stored: Row, fields: Record<string, unknown>): boolean {
  return kind.compared.every((column) => hasWord(kind, column, stored, fields))
}

function hasWord(
  kind: VersionKind,
  column: string,
  stored: Row,
  fields: Readonly<Record<string, unknown>>,
): boolean {
  return sameValue(column, plainValue(kind, column, stored[column]), fields[column] ?? null)
}

/** Tags may have been written by another hand, with blanks between them. */
function sameValue(column: string, a: unknown, b: unknown): boolean {
  // What can't be read may be anything.
  if (a === b) return a !== UNREADABLE
  if (column !== 'tags' || typeof a !== 'string' || typeof b !== 'string') return false
  const list = parseJson(a)
  return list !== undefined && JSON.stringify(list) === JSON.stringify(parseJson(b))
}

type NewVersion = {
  id: string
  itemId: string
  /** Plain. */
  fields: Record<string, unknown>
  aiAssist: ChangePayload['aiAssist']
  authorId: string
  via: ChangePayload['via']
  /** Whether it came by itself, or only stands in. */
  copied: boolean | typeof STANDS_IN
}

/** `libraryId` is for versions of files, which name their library. */
export function insertVersion(
  db: DatabaseSync,
  item: keyof typeof VERSIONS,
  { id, itemId, fields, aiAssist, authorId, via, copied }: NewVersion,
  libraryId?: string,
) {
  const kind: VersionKind = VERSIONS[item]
  insertRow(db, kind.table, {
    ...storedRow(kind, fields),
    id,
    [kind.parent]: itemId,
    author_id: authorId,
    via,
    copied: Number(copied),
    ...(item === 'promptFile'
      ? { workspace_id: libraryId! }
      : { ai_provider: aiAssist?.provider ?? null, ai_model: aiAssist?.model ?? null }),
  })
}
