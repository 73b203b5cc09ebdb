/** Which process the local model's server is: the next start ends one that outlived this program. */

import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { parseJson } from '../../../shared/json/parseJson.ts'
import { isSamePath, killPid, processPath } from './processes.ts'

const recordPath = (dataFolder: string) => join(dataFolder, 'local-runtime.json')

export function writeServerRecord(dataFolder: string, record: { pid: number; exePath: string }) {
  try {
    writeFileSync(recordPath(dataFolder), JSON.stringify(record))
  } catch {} // Only the next start would use it.
}

export function removeServerRecord(dataFolder: string) {
  try {
    rmSync(recordPath(dataFolder), { force: true })
  } catch {} // The next start looks whose process it names.
}

/** Ends the recorded process if it runs one of our programs; another may have got its number. */
export async function endRecordedServer(dataFolder: string, programs: readonly string[]) {
  const path = recordPath(dataFolder)
  const record = existsSync(path) ? parseJson(readFileSync(path, 'utf8')) : null
  removeServerRecord(dataFolder)
  if (!isPlainObject(record)) return
  const { pid, exePath } = record
  if (!Number.isInteger(pid) || typeof exePath !== 'string') return
  if (!programs.some((program) => isSamePath(program, exePath))) return
  const running = await processPath(Number(pid))
  if (running && isSamePath(running, exePath)) killPid(Number(pid))
}
