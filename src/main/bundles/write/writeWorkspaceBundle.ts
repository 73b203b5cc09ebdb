import type { DatabaseSync } from 'node:sqlite'
import { AppError } from '../../../shared/errors.ts'
import { type EmbeddedBlockSnapshot, PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { listAiRuns } from '../../library/aiRuns.ts'
import { readAttachment } from '../../library/attachments.ts'
import { deletedAmong } from '../../library/blocks/missingBlocks.ts'
import { IN_JSON_IDS } from '../../storage/conditions.ts'
import { getConfig } from '../../storage/config.ts'
import { getDb, openReadSnapshot } from '../../storage/database.ts'
import { UNREADABLE } from '../../storage/encryption.ts'
import { isLibraryVisible } from '../../storage/libraries.ts'
import { type Row, rowToBlock } from '../../storage/records.ts'
import { settingsToHandOn } from '../../storage/settings.ts'
import { APP_VERSION } from '../../version.ts'
import { BUNDLE_FORMAT, type Entry, OPTIONAL_LISTS } from '../bundle.ts'
import { type JsonTextWriter, writeProperty } from '../json/JsonTextWriter.ts'
import { Pacer } from '../json/Pacer.ts'
import { isTime } from '../kinds/fields.ts'
import type { CarriedFile } from '../kinds/kind.ts'
import { BUNDLE_KINDS } from '../kinds/kinds.ts'
import { listRows } from './listRows.ts'
import { withoutThose, writtenElsewhere } from './writtenElsewhere.ts'

type ExportSource = {
  db: DatabaseSync
  pace: Pacer
  /** Called for each text and file that can't be read. Without it, the first one ends the export. */
  damaged?: () => void
  /** The libraries whose bundles are written together. */
  together?: readonly string[]
}

/** A multiple of three bytes becomes Base64 that can be put together. */
const BYTES_PER_PIECE = 3 * 64 * 1024

const UNKNOWN_TIME = new Date(0).toISOString()

/** Writes a library as the next value of a JSON document. */
export async function writeWorkspaceBundle(
  out: JsonTextWriter,
  libraryId: string,
  { db, pace, damaged, together = [libraryId] }: ExportSource,
) {
  const isOwn = libraryId === PERSONAL_LIBRARY_ID
  // A backup is for its owner alone, and has all.
  const leftOut = isOwn || damaged ? null : writtenElsewhere(db, libraryId)
  const gone = damaged ?? (() => {})
  const files: CarriedFile[] = []
  const carry = (file: CarriedFile) => void files.push(file)
  const readTexts = readerOfTextsElsewhere(db, together)
  const namedBlocks = new Set<string>()
  const textsElsewhere = (blockIds: readonly string[]) => {
    for (const id of blockIds) namedBlocks.add(id)
    return leftOut ? [] : readTexts(blockIds)
  }
  out.beginObject()
  await writeProperty(out, 'brindlewickBundle', BUNDLE_FORMAT)
  await writeProperty(out, 'exportedAt', new Date().toISOString())
  await writeProperty(out, 'appVersion', APP_VERSION)
  if (!isOwn) await writeProperty(out, 'ofTeam', true)
  for (const kind of BUNDLE_KINDS) {
    let isBegun = false
    const begin = () => {
      out.key(kind.list)
      out.beginArray()
      isBegun = true
    }
    if (!OPTIONAL_LISTS.includes(kind.list)) begin()
    for await (const row of listRows(db, kind, libraryId, pace)) {
      if (leftOut?.has(row.id)) continue
      if (!isBegun) begin()
      const target = {
        carry,
        gone,
        textsElsewhere,
        damaged: damaged ?? (() => refuseDamaged(nameOf(db, row))),
      }
      const entry = withTimes(kind.entry(row, target))
      await out.value(leftOut ? withoutThose(entry, leftOut) : entry)
      await pace.step()
    }
    if (isBegun) await out.end()
  }

  const deletedBlocks = deletedAmong(db, namedBlocks)
  if (deletedBlocks.length > 0) await writeProperty(out, 'deletedBlocks', deletedBlocks)

  out.key('attachments')
  out.beginArray()
  for (const file of files) {
    const bytes = readAttachment(file.name)
    if (bytes === null) gone()
    else if (bytes !== UNREADABLE) await writeFile(out, file, bytes, pace)
    else if (damaged) damaged()
    else refuseDamaged(file.filename)
  }
  await out.end()

  // Nobody in a team needs its owner's bookmarks and AI instructions.
  await writeProperty(out, 'settings', isOwn ? settingsToHandOn() : {})
  await writeProperty(out, 'config', isOwn ? getConfig() : {})
  out.key('aiRuns')
  out.beginArray()
  const runs = isOwn ? listAiRuns(db) : []
  for (const run of runs) {
    await out.value(run)
    await pace.step()
  }
  await out.end()
  await out.end()
}

/**
 * Reads from a snapshot, so that saving goes on. Where there can be none, the shared connection is
 * read without a pause: no change can then come between.
 */
export async function withExportSnapshot<Result>(
  read: (source: Required<Pick<ExportSource, 'db' | 'pace'>>) => Promise<Result>,
): Promise<Result> {
  const snapshot = openReadSnapshot()
  if (!snapshot) return read({ db: getDb(), pace: new Pacer(false) })
  try {
    return await read({ db: snapshot.db, pace: new Pacer(true) })
  } finally {
    snapshot.close()
  }
}

/**
 * For one's own prompts, which may use blocks of any library, but for those that belong to another prompt. A
 * library that is closed to the caller stays so.
 */
function readerOfTextsElsewhere(db: DatabaseSync, together: readonly string[]) {
  const rows = db
    .prepare(`
      SELECT id FROM blocks
      WHERE deleted_at IS NULL AND scoped_to_prompt_id IS NULL AND NOT workspace_id ${IN_JSON_IDS}`)
    .all(JSON.stringify(together))
  const elsewhere = new Set(rows.map(({ id }) => id))
  const read = db.prepare(`SELECT * FROM blocks WHERE id ${IN_JSON_IDS}`)
  return (blockIds: readonly string[]): EmbeddedBlockSnapshot[] => {
    const ids = blockIds.filter((id) => elsewhere.has(id))
    if (ids.length === 0) return []
    return read
      .all(JSON.stringify(ids))
      .map(rowToBlock)
      .filter((block) => !block.unreadable && isLibraryVisible(block.libraryId, db))
      .map(({ id, name, type, content, tags }) => ({ id, name, type, content, tags }))
  }
}

/** Another computer may have sent a time that is none: with it, nobody could read the file again. */
function withTimes(entry: Entry): Entry {
  for (const key of ['createdAt', 'updatedAt']) {
    if (key in entry && !isTime(entry[key])) entry[key] = UNKNOWN_TIME
  }
  return entry
}

function refuseDamaged(name: string): never {
  throw new AppError(
    409,
    `“${name}” is damaged on this computer. Restore an earlier version from its history, or delete it for good.`,
  )
}

/** What people call it: notes, outputs and versions belong to something that has a name. */
function nameOf(db: DatabaseSync, { name, entity_id, block_id, prompt_id }: Row): string {
  if (typeof name === 'string') return name
  const id = entity_id ?? block_id ?? prompt_id ?? null
  const item = db
    .prepare(
      'SELECT name FROM blocks WHERE id = :id UNION ALL SELECT name FROM prompts WHERE id = :id',
    )
    .get({ id } as Record<string, string | null>)
  return String(item?.name ?? 'a text')
}

async function writeFile(
  out: JsonTextWriter,
  { ref, filename, mimeType }: CarriedFile,
  bytes: Buffer,
  pace: Pacer,
) {
  out.beginObject()
  await writeProperty(out, 'ref', ref)
  await writeProperty(out, 'filename', filename)
  await writeProperty(out, 'mimeType', mimeType)
  out.key('dataBase64')
  await out.plainText(base64Pieces(bytes, pace))
  await out.end()
}

async function* base64Pieces(bytes: Buffer, pace: Pacer): AsyncGenerator<string> {
  for (let start = 0; start < bytes.length; start += BYTES_PER_PIECE) {
    yield bytes.subarray(start, start + BYTES_PER_PIECE).toString('base64')
    await pace.step()
  }
}
