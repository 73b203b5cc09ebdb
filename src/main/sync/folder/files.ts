/** How an operation on a library reads and writes its folder. */

import { type FolderLocation, LocationError } from '../host.ts'
import { raiseIssue } from '../store/issues.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import type { PassContext } from './passContext.ts'

/** "not-available": the cloud hasn't brought it down. */
export type Unread = 'missing' | 'not-available' | 'too-large'

export async function readCapped(
  location: FolderLocation,
  path: string,
  maxBytes: number,
): Promise<Uint8Array | Unread> {
  const first = await readOnce(location, path, maxBytes)
  // Asking for a file is what has some cloud programs bring it down.
  return first === 'not-available' ? readOnce(location, path, maxBytes) : first
}

/** To create what is there already counts as done: somebody else put the same there. */
export async function writeToFolder(
  { location, writable }: Pick<PassContext, 'location' | 'writable'>,
  path: string,
  bytes: Uint8Array,
  mode: 'create' | 'replace',
) {
  if (!location || !writable) return
  try {
    await location.write(path, bytes, mode)
  } catch (error) {
    if (!(error instanceof LocationError && error.code === 'exists')) throw error
  }
}

export async function removeFromFolder(
  { location, writable }: Pick<PassContext, 'location' | 'writable'>,
  path: string,
) {
  if (writable) await location?.remove(path)
}

export function noteOversized(libraryId: string, path: string) {
  raiseIssue(libraryId, 'oversized', path, SYNC_MESSAGES.oversized({ name: path }), path)
}

async function readOnce(
  location: FolderLocation,
  path: string,
  maxBytes: number,
): Promise<Uint8Array | Unread> {
  try {
    return await location.read(path, maxBytes)
  } catch (error) {
    if (!(error instanceof LocationError)) throw error
    if (error.code === 'not-found') return 'missing'
    if (error.code === 'not-available' || error.code === 'too-large') return error.code
    throw error
  }
}
