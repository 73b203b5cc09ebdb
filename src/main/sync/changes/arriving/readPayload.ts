/**
 * What another computer's line holds is JSON from outside. Before anything of it comes near the
 * database, it is read here: either all of it is as it should be, and only what is known is left,
 * or it is refused.
 */

import { isPlainObject } from '../../../../shared/isPlainObject.ts'
import { parseJson } from '../../../../shared/json/parseJson.ts'
import { isSafeId } from '../../../../shared/schemas/ids.ts'
import { isB64 } from '../../format/crypto.ts'
import { limits } from '../../format/layout.ts'
import { holdsMore } from '../../format/readJson.ts'
import type { AuthorizedOp } from '../../members/authority.ts'
import { cleanAppVersion } from '../../store/appVersions.ts'
import { cleanPcName } from '../../store/pcNames.ts'
import { isChangeTime } from '../items/clocks.ts'
import {
  type ColumnType,
  ID_COLUMNS,
  IDENTITY_KEYS,
  isItemKind,
  isVersionKind,
  KINDS,
  type Kind,
  VERSIONS,
} from '../items/kinds.ts'
import { cleanTimes, hasParts } from '../items/partTimes.ts'
import type { ChangeAttachment, ChangePayload, Heard, ReadPayload } from '../items/payload.ts'
import { payloadHash } from '../items/payloadHash.ts'
import {
  isoTime,
  skillFileRowOk,
  skillFileTextOk,
  skillSnapshotFileVersionIds,
  skillSnapshotTextOk,
  skillTextOk,
} from '../items/skillChecks.ts'

/** Between an item and its payload lie no more levels than this. */
const IDENTITY_DEPTH = 6

/** The payload of a line of that time, for whoever applies it. Null when it is refused. */
export const readPayload: ReadPayload = (decoded, ts) => {
  if (!isChangeTime(ts)) return null
  return readLeaving(decoded) ?? validatePayload(decoded)
}

/**
 * A block or prompt that is deleted without its row has left the library for another one, or its
 * text can't be read any more. Here it stays as it is, among the deleted items.
 */
function readLeaving(decoded: unknown): ChangePayload | null {
  if (!isPlainObject(decoded)) return null
  const { kind, op, id, row } = decoded
  if ((kind !== 'block' && kind !== 'prompt') || op !== 'delete' || !isSafeId(id)) return null
  if (!isPlainObject(row) || Object.keys(row).length > 0) return null
  const { textsSeen, leftAt } = decoded
  const isForever = Array.isArray(textsSeen) && textsSeen.every((text) => typeof text === 'string')
  const heard = readHeard(decoded.heard)
  return {
    ...emptyDelete(kind, id),
    rowAbsent: true,
    ...(isForever && { textsSeen }),
    ...(heard && { heard }),
    ...(typeof leftAt === 'string' && isChangeTime(leftAt) && { leftAt }),
  }
}

/** Older versions don't tell. */
function readHeard(told: unknown): Heard | null {
  if (!isPlainObject(told)) return null
  const [changedAt, belongings] = [cleanTimes(told.changedAt), cleanTimes(told.belongings)]
  return changedAt && belongings ? { changedAt, belongings } : null
}

/** A delete that says no more than that the item is gone. */
export function emptyDelete(kind: ChangePayload['kind'], id: string): ChangePayload {
  return { kind, op: 'delete', id, row: {}, via: 'app', aiAssist: null }
}

export function validatePayload(decoded: unknown): ChangePayload | null {
  const payload = soundPayload(decoded)
  return payload && !isTooLarge(payload) ? payload : null
}

/** Of any size. */
export function soundPayload(decoded: unknown): ChangePayload | null {
  const payload = validateShape(decoded)
  return payload && idsOk(payload) && canBeHashed(payload) ? payload : null
}

/** Columns with JSON texts, which everybody who reads the item parses. */
const LISTS = [
  'tags',
  'block_ids',
  'prompt_ids',
  'choices',
  'choice_labels',
  'skill',
  'files',
  'embedded_blocks',
]

/** Whether nobody takes a change, for what it would cost to read it. */
export function isTooLarge({ attachments = [], ...change }: ChangePayload): boolean {
  const text = Buffer.from(JSON.stringify(change))
  const files = attachments.reduce((sum, { dataBase64 }) => sum + dataBase64.length, 0)
  return (
    text.length > limits.textBytes ||
    text.length + files > limits.payloadBytes ||
    holdsMore(text) ||
    LISTS.some((column) => {
      const list = change.row[column]
      return typeof list === 'string' && holdsMore(Buffer.from(list))
    })
  )
}

/** The right that the author of a change needs. */
export function authorizedOp({ kind, op }: ChangePayload): AuthorizedOp {
  if (kind === 'ack') return 'ack'
  return kind === 'rating' || kind === 'favorite' ? 'rate' : op
}

export function attachmentBytes({ attachments = [] }: ChangePayload): number {
  return attachments.reduce((sum, file) => sum + Buffer.byteLength(file.dataBase64, 'base64'), 0)
}

type RawPayload = Pick<ChangePayload, 'op' | 'id' | 'row' | 'via' | 'aiAssist'> & {
  kind: string
  history: unknown
  attachments: unknown
  changedAt: unknown
  changedFrom: unknown
  again: unknown
  goneBlocks: unknown
  insteadOf: unknown
}

function validateShape(decoded: unknown): ChangePayload | null {
  if (!isPlainObject(decoded) || hasIdentityKey(decoded)) return null
  const { kind, id, op, row } = decoded
  if (typeof kind !== 'string' || typeof id !== 'string' || !isPlainObject(row)) return null
  if (op !== 'upsert' && op !== 'delete' && op !== 'restore') return null
  const raw: RawPayload = {
    kind,
    op,
    id,
    row,
    via: decoded.via === 'ai-app' ? 'ai-app' : 'app',
    aiAssist: cleanAiAssist(decoded.aiAssist),
    history: decoded.history,
    attachments: decoded.attachments,
    changedAt: decoded.changedAt,
    changedFrom: decoded.changedFrom,
    again: decoded.again,
    goneBlocks: decoded.goneBlocks,
    insteadOf: decoded.insteadOf,
  }
  if (isItemKind(kind)) return validateItem(kind, raw)
  if (op !== 'upsert') return null
  if (kind === 'version') return validateVersion(raw)
  const cleanRow = Object.hasOwn(VALUE_ROWS, kind) && VALUE_ROWS[kind as ValueKind](row)
  if (!cleanRow) return null
  const changedAt = kind === 'preference' && cleanTimes(raw.changedAt)
  return {
    kind: kind as ValueKind,
    op,
    id,
    row: cleanRow,
    via: 'app',
    aiAssist: null,
    ...(changedAt && { changedAt, changedFrom: cleanTimes(raw.changedFrom) ?? {} }),
  }
}

function cleanAiAssist(value: unknown): ChangePayload['aiAssist'] {
  const { provider, model } = isPlainObject(value) ? value : {}
  return typeof provider === 'string' && typeof model === 'string' ? { provider, model } : null
}

type ValueKind = 'ack' | 'preference' | 'rating' | 'favorite'
type CleanRow = (row: Record<string, unknown>) => Record<string, unknown> | null

/** The kinds whose row holds little more than one value. */
const VALUE_ROWS: Record<ValueKind, CleanRow> = {
  ack({ deviceName, appVersion }) {
    const hasName = deviceName === null || typeof deviceName === 'string'
    const version = cleanAppVersion(appVersion)
    return {
      ...(hasName && { deviceName: cleanPcName(deviceName) }),
      ...(version !== null && { appVersion: version }),
    }
  },
  preference({ value, seed = false, approving = false }) {
    if (value === undefined || !isBoolean(seed) || !isBoolean(approving)) return null
    return { value, ...(seed && { seed }), ...(seed && approving && { approving }) }
  },
  rating({ value }) {
    const isRating = isWholeNumber(value) && value >= 1 && value <= 5
    return value === null || isRating ? { value } : null
  },
  favorite({ value, seed = false }) {
    return isBoolean(value) && isBoolean(seed) ? { value, ...(seed && { seed }) } : null
  },
}

function validateItem(kind: keyof typeof KINDS, raw: RawPayload): ChangePayload | null {
  const { op, id, via, aiAssist } = raw
  const { columns, tombstone, defaults, kept }: Kind = KINDS[kind]
  if (!tombstone && op === 'restore') return null
  if (!tombstone && op === 'delete') return emptyDelete(kind, id)

  const row = cleanColumns(columns, raw.row, defaults, kept)
  const attachments = cleanAttachments(kind, raw.attachments)
  if (!row || !attachments || !rowOk(kind, row)) return null
  if (tombstone && (op === 'delete' ? !isoTime(row.deleted_at) : row.deleted_at !== null)) {
    return null
  }
  const hasHistory = kind === 'block' || kind === 'prompt' || kind === 'skillFile'
  const changedAt = hasParts(kind) && cleanTimes(raw.changedAt)
  return {
    kind,
    op,
    id,
    row,
    via,
    aiAssist,
    ...(hasHistory && raw.history === 'sent' && { history: 'sent' }),
    ...(tombstone && raw.again === true && { again: true }),
    ...(tombstone && isSafeId(raw.insteadOf) && { insteadOf: raw.insteadOf }),
    ...(kind === 'prompt' &&
      Array.isArray(raw.goneBlocks) && { goneBlocks: raw.goneBlocks.filter(isSafeId) }),
    ...(attachments.length > 0 && { attachments }),
    ...(changedAt && { changedAt, changedFrom: cleanTimes(raw.changedFrom) ?? {} }),
  }
}

/** What must hold between the columns, and for those of few values. */
function rowOk(kind: keyof typeof KINDS, row: Record<string, unknown>): boolean {
  if (kind === 'skillFile') return skillFileRowOk(row)
  if (kind === 'note' || kind === 'expectedOutput') {
    return row.entity_type === 'block' || row.entity_type === 'prompt'
  }
  if (kind !== 'prompt') return true
  const { format, skill } = row
  if (!saveModeOk(row)) return false
  return typeof skill !== 'string' || (format !== 'markdown' && skillTextOk(skill))
}

function saveModeOk({ format, save_mode: saveMode }: Record<string, unknown>): boolean {
  if (format === 'markdown') return saveMode === 'static'
  if (format === 'set') return saveMode === 'dynamic'
  return saveMode === 'static' || saveMode === 'dynamic'
}

/** Null when there are files that can't be taken. */
function cleanAttachments(kind: string, value: unknown): ChangeAttachment[] | null {
  if (value === undefined) return []
  if (kind !== 'expectedOutput' || !Array.isArray(value)) return null
  const files = value.map((file: unknown) => {
    const { ref, filename, mimeType, dataBase64 } = isPlainObject(file) ? file : {}
    const areTexts = [ref, filename, mimeType, dataBase64].every((text) => typeof text === 'string')
    return areTexts && isB64(dataBase64 as string)
      ? ({ ref, filename, mimeType, dataBase64 } as ChangeAttachment)
      : null
  })
  return files.every((file) => file !== null) ? files : null
}

function validateVersion({ id, row: raw, via, aiAssist }: RawPayload): ChangePayload | null {
  const { item, itemId } = raw
  if (!isVersionKind(item) || typeof itemId !== 'string') return null
  const { columns } = VERSIONS[item]
  const defaults = Object.fromEntries(
    Object.entries(columns).map(([column, type]) => [column, type === 'int' ? 0 : null]),
  )
  const fields = cleanColumns(columns, raw, defaults)
  if (!fields || !versionOk(item, fields)) return null
  return { kind: 'version', op: 'upsert', id, row: { item, itemId, ...fields }, via, aiAssist }
}

function versionOk(item: keyof typeof VERSIONS, row: Record<string, unknown>): boolean {
  if (item === 'promptFile') return skillFileTextOk(row.content, row.bytes)
  if (item === 'block') return true
  const { skill, files } = row
  return (
    saveModeOk(row) &&
    (typeof skill !== 'string' || skillSnapshotTextOk(skill)) &&
    (typeof files !== 'string' || skillSnapshotFileVersionIds(files) !== null)
  )
}

/**
 * The known columns, each with a value of its type; null when one is of another type, or missing
 * without being one that `mayLack` names.
 */
function cleanColumns(
  columns: Kind['columns'],
  row: Record<string, unknown>,
  defaults: Record<string, unknown> = {},
  mayLack: readonly string[] = [],
): Record<string, unknown> | null {
  const clean: Record<string, unknown> = {}
  for (const [column, type] of Object.entries(columns)) {
    const isThere = Object.hasOwn(row, column)
    if (!isThere && mayLack.includes(column)) continue
    const value = isThere ? row[column] : defaults[column]
    if (!typeOk(type, value)) return null
    clean[column] = value
  }
  return clean
}

function typeOk(type: ColumnType, value: unknown): boolean {
  if (value === null) return type.endsWith('?')
  if (type.startsWith('int')) return isWholeNumber(value)
  return typeof value === 'string' && (type !== 'blob?' || isB64(value))
}

/** Larger ones can be written to the database, but not read from it again. */
function isWholeNumber(value: unknown): value is number {
  return Number.isSafeInteger(value)
}

function isBoolean(value: unknown): value is boolean {
  return typeof value === 'boolean'
}

function idsOk({ kind, id, row }: ChangePayload): boolean {
  if (!isSafeId(id)) return false
  if (kind === 'version') {
    return (
      isSafeId(row.itemId) &&
      (row.item !== 'promptFile' || isSafeId(row.file_id)) &&
      jsonIdsOk(row.block_ids, 'blockId') &&
      jsonIdsOk(row.prompt_ids, 'promptId') &&
      jsonIdsOk(row.embedded_blocks, 'id')
    )
  }
  return (
    ID_COLUMNS.every((column) => row[column] == null || isSafeId(row[column])) &&
    jsonIdsOk(row.block_ids, 'blockId') &&
    jsonIdsOk(row.prompt_ids, 'promptId')
  )
}

/** Whether a stored list names only usable ids. Older lists of blocks hold the bare ids. */
function jsonIdsOk(text: unknown, key: 'blockId' | 'promptId' | 'id'): boolean {
  if (text == null || text === '') return true
  const list = typeof text === 'string' ? parseJson(text) : null
  if (!Array.isArray(list)) return false
  return list.every((entry: unknown) =>
    isPlainObject(entry) ? isSafeId(entry[key]) : key === 'blockId' && isSafeId(entry),
  )
}

function hasIdentityKey(value: unknown, depth = 0): boolean {
  if (typeof value !== 'object' || value === null || depth > IDENTITY_DEPTH) return false
  return Object.entries(value).some(
    ([key, member]) => IDENTITY_KEYS.has(key) || hasIdentityKey(member, depth + 1),
  )
}

/** Not with half a character in it, or with lists in lists without end. */
function canBeHashed(payload: ChangePayload): boolean {
  try {
    payloadHash(payload)
    return true
  } catch {
    return false
  }
}
