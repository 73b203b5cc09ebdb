// What lies inside a backup: one packed document with the bundle of each library that the person
// owns. It is read row by row, and only the wanted library is kept.

import { open } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { constants, createGunzip, createGzip } from 'node:zlib'
import type { BackupContentsInfo } from '../../shared/backups.ts'
import { BACKUP_FOLDER_NAME } from '../../shared/folderNames.ts'
import { isPlainObject } from '../../shared/isPlainObject.ts'
import { type Library, PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import type { Bundle } from '../bundles/bundle.ts'
import { JsonTextWriter, writeProperty } from '../bundles/json/JsonTextWriter.ts'
import { type Bytes, type OnRow, parseJsonChunks } from '../bundles/json/parseJsonChunks.ts'
import { dropBundleFiles, HeldAttachments } from '../bundles/read/readBundle.ts'
import { validateBundle } from '../bundles/read/validateBundle.ts'
import { withExportSnapshot, writeWorkspaceBundle } from '../bundles/write/writeWorkspaceBundle.ts'
import { takeSteps } from '../pace.ts'
import { diskProblem } from '../storage/diskProblems.ts'
import { listLibraries } from '../storage/libraries.ts'
import { wipePerson } from '../sync/format/keys.ts'
import type { SuppliedKit } from '../sync/format/kits.ts'
import { APP_VERSION } from '../version.ts'
import { writeOrWait } from '../writeOrWait.ts'
import { BackupError } from './backupError.ts'
import { parseBackupFileName } from './fileNames.ts'
import {
  type BackupFileHeader,
  BackupFormatError,
  BackupUnreachableError,
  openBackup,
  readHeader,
} from './format.ts'
import { keysFor } from './keysFor.ts'

/**
 * Written at the head of the contents and compared exactly by isDocument, so with another value
 * here the existing backups would count as unreadable.
 */
const CONTENTS_FORMAT = 'bw-backup-contents/1'
/** Root, libraries, library, bundle, list: each row of a bundle is read by itself. */
const CONTENTS_ROW_DEPTH = 5

export const PERSONAL_LIBRARY_NAME = 'Personal library'

type Written = { createdAt: string; deviceName: string; damaged: () => void }

/** All libraries as they are at one moment, packed. */
export async function* compressBackupContents(written: Written): Bytes {
  // Twice as fast as the default, for a file that is a little larger.
  const gzip = createGzip({ level: constants.Z_BEST_SPEED })
  // Not awaited yet: the writer may have to wait until gzip is read, and that happens only in the
  // loop below.
  const writing = withExportSnapshot(async ({ db, pace }) => {
    const out = new JsonTextWriter(async (text) => {
      // Without a snapshot nothing may wait: changes would come between.
      if (pace.yielding) await writeOrWait(gzip, text)
      else gzip.write(text)
    })
    await writeContents(out, written, { db, pace, damaged: written.damaged })
    gzip.end()
  })
  // Passes a failure on to the loop, which would otherwise wait for an end that never comes.
  writing.catch((error) => gzip.destroy(error))
  try {
    yield* gzip
    // The stream may end before the snapshot has been wound up, so a late failure still surfaces
    // here.
    await writing
  } finally {
    // Also reached when the reader stops early, which ends the generator at its yield.
    gzip.destroy()
  }
}

async function writeContents(
  out: JsonTextWriter,
  { createdAt, deviceName }: Written,
  source: Parameters<typeof writeWorkspaceBundle>[2],
) {
  out.beginObject()
  await writeProperty(out, 'format', CONTENTS_FORMAT)
  await writeProperty(out, 'createdAt', createdAt)
  await writeProperty(out, 'appVersion', APP_VERSION)
  await writeProperty(out, 'deviceName', deviceName)
  out.key('libraries')
  out.beginArray()
  const libraries = librariesToBackUp()
  // Each bundle is written with the ids of all libraries that go into the same backup.
  const together = libraries.map(({ id }) => id)
  for (const { id, kind, name } of libraries) {
    out.beginObject()
    // The id has to come before the bundle: readLibraryOf decides by it, while reading, which rows
    // to keep.
    await writeProperty(out, 'libraryId', id)
    await writeProperty(out, 'kind', kind)
    await writeProperty(out, 'name', name)
    out.key('bundle')
    await writeWorkspaceBundle(out, id, { ...source, together })
    await out.end()
  }
  // Closes the list of libraries, then the root object.
  await out.end()
  await out.end()
  await out.flush()
}

function librariesToBackUp(): Library[] {
  return listLibraries().filter(({ kind, role }) => kind === 'personal' || role === 'owner')
}

/** `folder`: that of the backups, or the place in which it was made. */
type Place = { folder: string; fileName: string; kit?: SuppliedKit | undefined }

/** What a backup holds, for the person to choose from. */
export async function openBackupContents(place: Place): Promise<BackupContentsInfo> {
  // With countRow the items shrink to true or false as they are read, so no texts pile up just to
  // be counted.
  const { header, document } = await readContents(place, countRow)
  return {
    fileName: place.fileName,
    createdAt: header.createdAt,
    deviceName: String(document.deviceName ?? ''),
    libraries: document.libraries.map(({ libraryId, kind, name, bundle }) => ({
      libraryId,
      kind,
      name: libraryId === PERSONAL_LIBRARY_ID ? PERSONAL_LIBRARY_NAME : name,
      counts: { blocks: countOf(bundle.blocks), prompts: countOf(bundle.prompts) },
    })),
  }
}

export type FoundLibrary = { kind: 'personal' | 'team'; name: string; bundle: Bundle }

/** One library of a backup, checked. Whoever gets it calls `dropBundleFiles` at the end. */
export async function readLibraryOf(place: Place, libraryId: string): Promise<FoundLibrary> {
  const attachments = new HeldAttachments()
  // The id of the library being read. A row has a path like libraries, 0, bundle, prompts, 12,
  // which makes five parts; the id stands at three parts and was met before. Rows of other
  // libraries become null, and for the wanted one the path is cut to prompts, 12.
  let current: unknown = null
  const keepWanted: OnRow = (path, value) => {
    if (path.length === 3 && path[2] === 'libraryId') current = value
    if (path.length < 5) return value
    return current === libraryId ? attachments.take(path.slice(3), value) : null
  }
  try {
    const { document } = await readContents(place, keepWanted)
    const found = document.libraries.find((library) => library.libraryId === libraryId)
    if (!found) throw new BackupError('libraryNotInBackup')
    // Whatever the check objects to, the person is told that the backup is damaged.
    const bundle = await takeSteps(validateBundle(found.bundle, 'backup')).catch(() => {
      throw new BackupError('unreadable')
    })
    return {
      kind: found.kind,
      name: found.name,
      bundle: { ...bundle, attachments: attachments.files },
    }
  } catch (error) {
    // The caller gets no bundle after a failure and couldn't drop the files, so it is done here.
    dropBundleFiles({ attachments: attachments.files })
    throw error
  }
}

type Document = {
  deviceName: unknown
  libraries: {
    libraryId: string
    kind: 'personal' | 'team'
    name: string
    bundle: Record<string, unknown>
  }[]
}

async function readContents(
  { folder, fileName, kit }: Place,
  onRow: OnRow,
): Promise<{ header: BackupFileHeader; document: Document }> {
  // Nothing else in the folder, or beside it, is opened this way.
  if (/[/\\]/.test(fileName) || !parseBackupFileName(fileName)) throw new BackupError('notABackup')
  // The second attempt covers a folder that is the place in which the backup folder was made. When
  // both fail, for whatever reason, the answer is fileNotFound.
  const file = await open(join(folder, fileName))
    .catch(() => open(join(folder, BACKUP_FOLDER_NAME, fileName)))
    .catch(() => {
      throw new BackupError('fileNotFound')
    })
  try {
    // Only a wrong format means that it isn't a backup; a drive that fails goes on to the outer
    // catch.
    const header = await readHeader(file).catch((error) => {
      throw error instanceof BackupFormatError ? new BackupError('notABackup') : error
    })
    const keys = keysFor(header, kit)
    // The private keys are wiped as soon as the file is opened or refused, before any contents are
    // read.
    const opened = await openBackup(file, keys).finally(() => wipePerson(keys))
    if (!opened) throw new BackupError('unreadable')
    try {
      const document = await parseJsonChunks(unpacked(opened.contents()), CONTENTS_ROW_DEPTH, {
        onRow,
      })
      if (!isDocument(document)) throw new BackupError('unreadable')
      return { header, document }
    } catch (error) {
      // Passed on first, or a drive that goes while it is read would be reported as a damaged
      // backup. A problem of the disk keeps its own error too; what remains, such as broken gzip
      // data or JSON, is unreadable.
      if (error instanceof BackupUnreachableError) throw error
      throw (error instanceof Error && diskProblem(error)) || new BackupError('unreadable')
    } finally {
      opened.close()
    }
  } catch (error) {
    throw error instanceof BackupUnreachableError ? new BackupError('couldntOpen') : error
  } finally {
    await file.close()
  }
}

async function* unpacked(contents: Bytes): Bytes {
  const gunzip = createGunzip()
  // A failure reaches the loop through the stream.
  pipeline(Readable.from(contents), gunzip).catch(() => {})
  try {
    yield* gunzip
  } finally {
    // If the parser stops half-way, this ends the pipeline, which then lets go of its source as
    // well.
    gunzip.destroy()
  }
}

/**
 * Checks only the frame: deviceName may be anything, and the lists in a bundle are left to
 * validateBundle. An empty list of libraries passes.
 */
function isDocument(value: unknown): value is Document {
  return (
    isPlainObject(value) &&
    value.format === CONTENTS_FORMAT &&
    Array.isArray(value.libraries) &&
    value.libraries.every(
      (library) =>
        isPlainObject(library) &&
        typeof library.libraryId === 'string' &&
        typeof library.name === 'string' &&
        (library.kind === 'personal' || library.kind === 'team') &&
        isPlainObject(library.bundle),
    )
  )
}

/** Of a list only what counts is kept: true for an item that the library would show. */
const countRow: OnRow = (path, value) => {
  if (path.length < 5) return value
  // A block that belongs to one prompt isn't counted by itself: with scopedToPromptId set it gives
  // false, while an ordinary block or a prompt gives true.
  const isEmbedded = path[3] === 'blocks' && isPlainObject(value) && value.scopedToPromptId
  return !isEmbedded
}

function countOf(list: unknown): number {
  // A list that is absent or no array counts as 0.
  return Array.isArray(list) ? list.filter((counts) => counts === true).length : 0
}
