/** The file of an update: nothing of it is unpacked before its digest is right. */

import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import { createReadStream, existsSync, mkdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { dirname } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { promisify } from 'node:util'
import { appFetch } from '../../http.ts'
import type { Update } from './feed.ts'

const STALL_MS = 60_000

/** Downloads an update into a file. What an interrupted download left there is not loaded again. */
export async function downloadUpdate(
  { address, bytes, sha256 }: Update,
  file: string,
  onProgress: (percent: number) => void,
) {
  mkdirSync(dirname(file), { recursive: true })
  let loaded = existsSync(file) ? statSync(file).size : 0
  if (loaded < bytes) {
    const stalled = new AbortController()
    const stop = () => stalled.abort(new Error('The update stopped coming'))
    const timer = setTimeout(stop, STALL_MS).unref()
    const response = await appFetch(address, {
      headers: loaded > 0 ? { Range: `bytes=${loaded}-` } : {},
      signal: stalled.signal,
    })
    if (!response.ok || !response.body) {
      throw new Error(`The update could not be downloaded: status ${response.status}`)
    }
    const continues = response.status === 206
    if (!continues) loaded = 0
    await using target = await open(file, continues ? 'a' : 'w')
    for await (const piece of response.body) {
      timer.refresh()
      loaded += piece.length
      if (loaded > bytes) throw new Error('The update is bigger than the feed says')
      await target.writeFile(piece)
      onProgress((loaded / bytes) * 100)
    }
  }
  await assertDigest(file, sha256)
}

/** Puts the archive's content in the place of a folder, which stays as it is when anything fails. */
export async function installUpdate(archive: string, sha256: string, folder: string) {
  // It has lain on the disk since it was downloaded.
  await assertDigest(archive, sha256)
  const [fresh, former] = [`${folder}.new`, `${folder}.former`]
  rmSync(fresh, { recursive: true, force: true })
  mkdirSync(fresh, { recursive: true })
  try {
    // Every system that we run on has this program.
    await promisify(execFile)('tar', ['-xzf', archive, '-C', fresh])
    rmSync(former, { recursive: true, force: true })
    if (existsSync(folder)) renameSync(folder, former)
    renameSync(fresh, folder)
  } catch (error) {
    if (!existsSync(folder) && existsSync(former)) renameSync(former, folder)
    // On a full disk, it would keep the room that the next try needs.
    rmSync(fresh, { recursive: true, force: true })
    throw error
  }
  rmSync(former, { recursive: true, force: true })
  rmSync(archive)
}

async function assertDigest(file: string, sha256: string) {
  const hash = createHash('sha256')
  await pipeline(createReadStream(file), hash)
  if (hash.digest('hex') === sha256) return
  rmSync(file)
  throw new Error('The downloaded update is not the file that the feed names')
}
