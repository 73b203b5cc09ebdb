/** The shared folders of one computer, held in its memory: thousands of stories would wear out a disk. */

import { type FolderLocation, type ListedFile, LocationError } from '../../../src/main/sync/host.ts'
import { compareCodeUnits } from '../../../src/shared/compareCodeUnits.ts'

/** A file by its whole path; null once it was deleted. */
export type Written = [path: string, bytes: Uint8Array | null]

type File = { bytes: Uint8Array; listed: ListedFile }

const files = new Map<string, File>()
/**
 * Holds paths only, so a file changed several times between two takes is reported once, with its
 * latest bytes, or null if it is gone by then.
 */
const written = new Set<string>()
let changes = 0

/** What was written here since the last time. */
export function takeWritten(): Written[] {
  const paths = [...written]
  written.clear()
  return paths.map((path) => [path, files.get(path)?.bytes ?? null])
}

/** What the cloud brings. */
export function bring(brought: readonly Written[]) {
  for (const [path, bytes] of brought) {
    // An empty file is still truthy, so only null deletes. This bypasses `written`, or the
    // computer would send back what the cloud has just brought.
    if (bytes) put(path, bytes)
    else files.delete(path)
  }
}

/** Another computer's, or none. */
export function layFolders(all: readonly Written[]) {
  files.clear()
  written.clear()
  bring(all)
}

export function memoryFolder(root: string): FolderLocation {
  const whole = (path: string) => `${root}/${path}`
  const change = (path: string, bytes: Uint8Array | null) => {
    if (bytes) put(path, bytes)
    else files.delete(path)
    written.add(path)
  }
  return {
    root,
    async list(prefix) {
      return [...files]
        .filter(([path]) => path.startsWith(whole(prefix)))
        .map(([path, { listed }]) => ({ ...listed, path: path.slice(root.length + 1) }))
        .sort((a, b) => compareCodeUnits(a.path, b.path))
    },
    async read(path, maxBytes) {
      const file = files.get(whole(path))
      if (!file) throw new LocationError('not-found', path)
      if (file.bytes.length > maxBytes) throw new LocationError('too-large', path)
      return file.bytes
    },
    async write(path, bytes, mode) {
      if (mode === 'create' && files.has(whole(path))) throw new LocationError('exists', path)
      // The copy has a buffer of exactly its own length, which `Home` relies on when it uploads
      // the whole of `bytes.buffer`.
      change(whole(path), new Uint8Array(bytes))
    },
    async remove(path) {
      // Removing a missing file does nothing, so no deletion is reported for it.
      if (files.has(whole(path))) change(whole(path), null)
    },
    async removeEmptyFolders() {},
    async probe() {
      return { ok: true, writable: true }
    },
    noteChange() {},
  }
}

function put(path: string, bytes: Uint8Array) {
  const at = Date.now()
  // The counter outlives `layFolders`, so equal bytes put twice in the same millisecond still get
  // different tags: `3:20`, then `4:20`.
  const tag = `${++changes}:${bytes.length}`
  const listed = { path, size: bytes.length, modifiedAt: at, changedAt: changes, tag }
  files.set(path, { bytes, listed })
}
