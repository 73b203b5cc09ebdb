/**
 * Two computers can each give one Skill a file of the same path before they hear of each
 * other. Every computer then settles it alike, and tells nobody: the newest file keeps the
 * path, the others get a number. Each file remembers the path it was meant to have, and
 * takes it back once it is free.
 */

import type { DatabaseSync } from 'node:sqlite'
import { compareCodeUnits } from '../../../shared/compareCodeUnits.ts'
import { SKILL_PATH_MAX } from '../../../shared/skills/limits.ts'
import { readingKey } from '../../../shared/text/readingKey.ts'
import { lastChanges } from '../../storage/remembered/clocks.ts'
import { withoutSyncCapture } from '../../storage/transactions.ts'

type FileRow = {
  id: string
  path: string
  intendedPath: string | null
  effectivePath: string | null
  /** When and where the newest change was made; none for a file that wasn't sent yet. */
  sent: { ts: string; deviceId: string } | undefined
}

/** Runs inside the transaction that changed the Skill's files. */
export function settleFilePaths(db: DatabaseSync, libraryId: string, promptId: string) {
  const files = db
    .prepare(`
      SELECT f.id, f.path, p.intended_path AS intendedPath, p.effective_path AS effectivePath
      FROM prompt_files AS f
      LEFT JOIN sync_file_paths AS p ON p.library_id = f.workspace_id AND p.file_id = f.id
      WHERE f.workspace_id = ? AND f.prompt_id = ?`)
    .all(libraryId, promptId) as Omit<FileRow, 'sent'>[]
  const ids = files.map(({ id }) => id)
  const sent = lastChanges(db, libraryId, 'skillFile', ids)
  const settled = settlePaths(files.map((file) => ({ ...file, sent: sent.get(file.id) })))

  const moved = settled.filter(({ file, path }) => path !== file.path)
  if (moved.length > 0) withoutSyncCapture(db, () => renameFiles(db, moved))
  for (const { file, intended, path } of settled) {
    const isRecorded = file.intendedPath !== null
    const isNews = isRecorded
      ? file.intendedPath !== intended || file.effectivePath !== path
      : intended !== path
    if (isNews) recordPaths(db, libraryId, file.id, intended, path)
  }
}

/** A change to this file was sent: the path it carried is the one that the file is meant to have. */
export function noteFilePathSent(
  db: DatabaseSync,
  libraryId: string,
  fileId: string,
  path: string,
) {
  recordPaths(db, libraryId, fileId, path, path)
}

/** What is told of a file's path: it may have to have another one here. */
export function intendedPathOf(
  db: DatabaseSync,
  libraryId: string,
  file: { id: string; path: string },
): string {
  const paths = db
    .prepare(`
      SELECT intended_path AS intendedPath, effective_path AS effectivePath FROM sync_file_paths
      WHERE library_id = ? AND file_id = ?`)
    .get(libraryId, file.id) as Pick<FileRow, 'intendedPath' | 'effectivePath'> | undefined
  return intendedPath({ ...file, intendedPath: null, effectivePath: null, ...paths })
}

type SettledFile = { file: FileRow; intended: string; path: string }

function settlePaths(files: readonly FileRow[]): SettledFile[] {
  const wishes = files.map((file) => ({ file, intended: intendedPath(file) }))
  const taken = new Set(wishes.map(({ intended }) => readingKey(intended)))
  const rivals = Map.groupBy(wishes, ({ intended }) => readingKey(intended))
  return [...rivals.keys()].sort().flatMap((key) =>
    rivals
      .get(key)!
      .sort((a, b) => newestFirst(a.file, b.file))
      .map(({ file, intended }, place) => {
        const path = place === 0 ? intended : freePath(intended, taken)
        return { file, intended, path }
      }),
  )
}

/** A file that was renamed since its paths were settled is meant to have its new one. */
function intendedPath(file: Pick<FileRow, 'path' | 'intendedPath' | 'effectivePath'>): string {
  return file.intendedPath !== null && file.effectivePath === file.path
    ? file.intendedPath
    : file.path
}

function newestFirst(a: FileRow, b: FileRow): number {
  return (
    compareCodeUnits(b.sent?.ts ?? NOT_SENT_YET, a.sent?.ts ?? NOT_SENT_YET) ||
    compareCodeUnits(b.sent?.deviceId ?? '', a.sent?.deviceId ?? '') ||
    compareCodeUnits(b.id, a.id)
  )
}

/** Later than any time: a file made here is newer than every change that was sent. */
const NOT_SENT_YET = '\uffff'

function freePath(intended: string, taken: Set<string>): string {
  for (let number = 2; ; number++) {
    const path = withSuffix(intended, number)
    if (taken.has(readingKey(path))) continue
    taken.add(readingKey(path))
    return path
  }
}

/** `notes.md` with 2 is `notes-2.md`; a long name is cut so that the path stays valid. */
export function withSuffix(path: string, number: number): string {
  const nameStart = path.lastIndexOf('/') + 1
  const name = path.slice(nameStart)
  const dot = name.lastIndexOf('.')
  const extension = dot > 0 ? name.slice(dot) : ''
  const stem = [...name.slice(0, name.length - extension.length)]
  const folder = path.slice(0, nameStart)
  const ending = `-${number}${extension}`
  const room = SKILL_PATH_MAX - [...folder].length - [...ending].length
  return folder + stem.slice(0, Math.max(room, 1)).join('') + ending
}

function renameFiles(db: DatabaseSync, moved: readonly SettledFile[]) {
  const rename = db.prepare('UPDATE prompt_files SET path = ? WHERE id = ?')
  for (const { file, path } of moved) rename.run(path, file.id)
}

function recordPaths(
  db: DatabaseSync,
  libraryId: string,
  fileId: string,
  intended: string,
  effective: string,
) {
  db.prepare(`
    INSERT OR REPLACE INTO sync_file_paths (library_id, file_id, intended_path, effective_path)
    VALUES (?, ?, ?, ?)`).run(libraryId, fileId, intended, effective)
}
