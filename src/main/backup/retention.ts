import { open, readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { compareCodeUnits } from '../../shared/compareCodeUnits.ts'
import { isTemporaryName, parseBackupFileName } from './fileNames.ts'
import { onDrive } from './folder.ts'
import { type BackupFileHeader, readHeader } from './format.ts'

const DAY_MS = 24 * 60 * 60 * 1000

/** Backups never change, and some cloud programs fetch a whole file for its first bytes. */
const knownHeaders = new Map<string, BackupFileHeader>()

/** Null for a file that can't be read, or is no backup. */
export async function readFileHeader(path: string): Promise<BackupFileHeader | null> {
  const known = knownHeaders.get(path)
  if (known) return known
  try {
    const file = await open(path)
    try {
      const header = await readHeader(file)
      knownHeaders.set(path, header)
      return header
    } finally {
      await file.close()
    }
  } catch {
    return null
  }
}

type Kept = {
  keep: number
  deviceId: string
  now: Date
  /** Names that stay whatever their age: a clock may have been wrong. */
  spared: readonly (string | null)[]
}

/**
 * Deletes this computer's oldest backups. What isn't surely its own stays. One of a time that lies ahead was made
 * by a clock that was wrong: it counts as the oldest, or it would stay until then in the place of newer ones.
 */
export async function applyRetention(folder: string, { keep, deviceId, now, spared }: Kept) {
  const own: { name: string; createdAt: string }[] = []
  for (const name of await onDrive(folder, () => readdir(folder))) {
    if (!parseBackupFileName(name)) continue
    const header = await readFileHeader(join(folder, name))
    if (header?.deviceId === deviceId) own.push({ name, createdAt: header.createdAt })
  }
  const isAhead = ({ createdAt }: { createdAt: string }) => Number(createdAt > now.toISOString())
  own.sort(
    (a, b) =>
      isAhead(a) - isAhead(b) ||
      compareCodeUnits(b.createdAt, a.createdAt) ||
      compareCodeUnits(b.name, a.name),
  )
  for (const { name } of own.slice(keep)) {
    if (spared.includes(name)) continue
    const path = join(folder, name)
    await rm(path, { force: true }).catch(() => {})
    // A new backup may get the same name.
    knownHeaders.delete(path)
  }
}

/** What a killed backup left. A younger one may be another computer's, at work right now. */
export async function removeOldDrafts(folder: string, now: Date) {
  for (const name of await onDrive(folder, () => readdir(folder))) {
    if (!isTemporaryName(name)) continue
    const path = join(folder, name)
    const modifiedAt = (await stat(path).catch(() => null))?.mtimeMs ?? now.getTime()
    if (now.getTime() - modifiedAt > DAY_MS) await rm(path, { force: true }).catch(() => {})
  }
}
