/**
 * The folder of the downloaded model. A model is installed when its file and its manifest are both
 * there; the manifest is written first, so the file never has its name without it.
 */

import { readdirSync, readFileSync, statSync } from 'node:fs'
import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { ModelToolLevel } from '../../../shared/ai/localModel.ts'
import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { parseJson } from '../../../shared/json/parseJson.ts'
import { checkContextSize, checkServerArgs, DEFAULT_CONTEXT_SIZE } from './modelSettings.ts'

const GGUF_FILE = /^(.+)-(\d+)\.gguf$/
const OWN_FILE = /^(.+)-(\d+)\.(?:gguf|json|part\d*|part\.json)$/

export type InstalledModel = {
  path: string
  name: string
  version: number
  contextSize: number
  serverArgs: string[]
  toolLevel: ModelToolLevel
  runtime: 'processor' | 'graphics'
  bytes?: number
  credit?: { displayName: string; licence: string; licenceUrl: string }
  /** Why its manifest can't be used; the model is then refused at start. */
  problem?: string
}

export function modelsDir(dataFolder: string): string {
  return join(dataFolder, 'models')
}

export const modelFileName = (name: string, version: number) => `${name}-${version}.gguf`
export const manifestFileName = (name: string, version: number) => `${name}-${version}.json`
export const partFileName = (name: string, version: number) => `${name}-${version}.part`
export const partRecordFileName = (name: string, version: number) => `${name}-${version}.part.json`
export const segmentFileName = (name: string, version: number, index: number) =>
  `${name}-${version}.part${index + 1}`

export function isPartialFile(fileName: string): boolean {
  return /\.part\d*(\.json)?$/.test(fileName)
}

/** The one that was installed last; null when there is none. Read afresh at each call. */
export function findInstalledModel(dataFolder: string): InstalledModel | null {
  const folder = modelsDir(dataFolder)
  let found: { name: string; version: number; installedAt: number } | null = null
  for (const fileName of filesIn(folder)) {
    const [, name, digits] = GGUF_FILE.exec(fileName) ?? []
    if (!name || !digits || !fileSize(join(folder, fileName))) continue
    const version = Number(digits)
    const installedAt = modifiedAt(join(folder, manifestFileName(name, version)))
    if (installedAt === null) continue
    const isNewer =
      !found ||
      installedAt > found.installedAt ||
      (installedAt === found.installedAt && version > found.version)
    if (isNewer) found = { name, version, installedAt }
  }
  if (!found) return null
  const { name, version } = found
  const path = join(folder, modelFileName(name, version))
  const settings = readSettings(join(folder, manifestFileName(name, version)))
  const isWhole = settings.bytes === undefined || settings.bytes === fileSize(path)
  const problem = isWhole ? {} : { problem: 'The file has another size than its manifest says.' }
  return { path, name, version, ...problem, ...settings }
}

/** Every file of the local model, whatever became of it. */
export function listModelFolder(
  dataFolder: string,
): { file: string; name: string; version: number }[] {
  return filesIn(modelsDir(dataFolder)).flatMap((file) => {
    const [, name, version] = OWN_FILE.exec(file) ?? []
    return name && version ? { file, name, version: Number(version) } : []
  })
}

/** Null for a file that is missing. */
export function fileSize(path: string): number | null {
  const stats = statSync(path, { throwIfNoEntry: false })
  return stats?.isFile() ? stats.size : null
}

/** What is known of a download that isn't whole, so that it can go on. */
export type PartRecord = {
  sha256: string
  bytes: number
  /** Absent for a single stream. */
  layout?: string
  /** The server's marks of what was sent: for a single stream, or by the segment's index. */
  etag?: string
  etags?: Record<string, string>
}

export function readPartRecord(path: string): PartRecord | null {
  const stored = parseJson(readText(path))
  if (!isPlainObject(stored)) return null
  const { sha256, bytes, layout, etag, etags } = stored
  if (typeof sha256 !== 'string' || typeof bytes !== 'number') return null
  const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''
  const marks = isPlainObject(etags) ? Object.entries(etags).filter(([, mark]) => isText(mark)) : []
  return {
    sha256,
    bytes,
    ...(isText(layout) && { layout }),
    ...(isText(etag) && { etag }),
    ...(marks.length > 0 && { etags: Object.fromEntries(marks) as Record<string, string> }),
  }
}

export function writePartRecord(path: string, record: PartRecord): Promise<void> {
  const { sha256, bytes, layout, etag, etags } = record
  return writeFile(path, JSON.stringify({ sha256, bytes, layout, etag, etags }))
}

const BUSY_CODES = ['EBUSY', 'EPERM', 'EACCES']
const BUSY_BACKOFF_MS = [100, 200, 400, 800, 1600, 2000, 3000]

/** Tries again while another program, often one that looks for viruses, holds the file. */
export async function retryWhileBusy<Result>(operation: () => Promise<Result>): Promise<Result> {
  for (const delay of BUSY_BACKOFF_MS) {
    try {
      return await operation()
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException
      if (!BUSY_CODES.includes(code)) throw error
      await sleep(delay)
    }
  }
  return operation()
}

/** For the start: removes what an older download or an interrupted installation left. */
export async function cleanUpModelsFolder(dataFolder: string) {
  const folder = modelsDir(dataFolder)
  const installed = findInstalledModel(dataFolder)
  const own = installed && manifestFileName(installed.name, installed.version)
  const installedAt = own === null ? null : modifiedAt(join(folder, own))
  const kept = installed && [own, modelFileName(installed.name, installed.version)]
  for (const { file } of listModelFolder(dataFolder)) {
    if (kept?.includes(file)) continue
    // A download that began after the installation goes on later.
    const isYounger =
      (modifiedAt(join(folder, file)) ?? Number.POSITIVE_INFINITY) >= (installedAt ?? 0)
    const stays = isPartialFile(file) ? isYounger : !installed && !file.endsWith('.gguf')
    if (stays) continue
    const remove = () => rm(join(folder, file), { force: true })
    // What stays now goes at the next start.
    await retryWhileBusy(remove).catch(() => {})
  }
}

function readSettings(manifestPath: string): Omit<InstalledModel, 'path' | 'name' | 'version'> {
  try {
    const manifest: unknown = JSON.parse(readFileSync(manifestPath, 'utf8'))
    if (!isPlainObject(manifest)) throw new Error('not an object')
    const { bytes } = manifest
    const credit = readCredit(manifest)
    return {
      contextSize: checkContextSize(manifest.contextSize),
      serverArgs: checkServerArgs(manifest.serverArgs),
      toolLevel: manifest.toolLevel === 'large' ? 'large' : 'small',
      runtime: manifest.runtime === 'graphics' ? 'graphics' : 'processor',
      ...(Number.isSafeInteger(bytes) && Number(bytes) > 0 && { bytes: Number(bytes) }),
      ...(credit && { credit }),
    }
  } catch (error) {
    return {
      contextSize: DEFAULT_CONTEXT_SIZE,
      serverArgs: [],
      toolLevel: 'small',
      runtime: 'processor',
      problem: (error instanceof Error && error.message) || 'The saved manifest is unreadable.',
    }
  }
}

function readCredit(manifest: Record<string, unknown>): InstalledModel['credit'] | null {
  const { displayName, licence, licenceUrl } = manifest
  const isCredit =
    typeof displayName === 'string' &&
    typeof licence === 'string' &&
    typeof licenceUrl === 'string' &&
    displayName.trim() !== '' &&
    licence.trim() !== '' &&
    /^https?:\/\//i.test(licenceUrl)
  return isCredit ? { displayName: displayName.trim(), licence: licence.trim(), licenceUrl } : null
}

function filesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

function modifiedAt(path: string): number | null {
  return statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? null
}

function readText(path: string): string {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return ''
  }
}
