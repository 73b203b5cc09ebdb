/**
 * Tells when something changes in the shared folders, so that nobody has to wait for the next look at
 * them. Opening a watch on a drive that doesn't answer would stop the whole program: callers watch a
 * folder only once a pass has reached it, and again after each pass, for the folders that are new in it.
 */

import { type FSWatcher, readdirSync, watch } from 'node:fs'
import { join } from 'node:path'
import { locationFor } from './folder/locations.ts'
import { PAGES_DIR, RECORD_DIR, REQUESTS_DIR, TMP_DIR, VOUCHERS_DIR } from './format/layout.ts'

/** By path in the folder, '' for itself. Null: it failed. Until `retryFailedWatches`, it might do so after every pass. */
type Watched = { folder: string; open: Map<string, FSWatcher> | null; onChange: () => void }
const watched = new Map<string, Watched>()

/** Null: the library's folder isn't watched any more. */
export function watchFolder(libraryId: string, folder: string | null, onChange: () => void) {
  if (watched.get(libraryId)?.folder !== folder) unwatch(libraryId)
  if (folder === null) return
  const library = watched.getOrInsertComputed(libraryId, () => ({
    folder,
    open: new Map(),
    onChange,
  }))
  watchNew(library)
  // The next pass tries again.
  if (library.open?.size === 0) watched.delete(libraryId)
}

export function retryFailedWatches() {
  for (const [libraryId, { open }] of watched) if (!open) watched.delete(libraryId)
}

export function watchedLibraries(): string[] {
  return [...watched.keys()]
}

export function unwatchAll() {
  for (const libraryId of watchedLibraries()) unwatch(libraryId)
}

/**
 * Other systems watch a folder with all that is in it. On Linux, Node does so itself, file by file, and a
 * file that takes the place of a folder ends the program: so there each folder is watched alone.
 */
const WATCHES_TREES = process.platform !== 'linux'
const MOST_WRITERS = 1000

function watchNew(library: Watched) {
  const { folder, open } = library
  for (const path of WATCHES_TREES ? [''] : foldersIn(folder)) {
    if (!open || open.has(path)) continue
    try {
      const watcher = watch(join(folder, path), { recursive: WATCHES_TREES, persistent: false })
      open.set(path, watcher)
      watcher.on('change', (_event, name) => noteEvent(library, path, name && String(name)))
      watcher.on('error', () => {
        if (library.open?.get(path) !== watcher) return
        closeAll(library)
        library.onChange()
      })
    } catch {} // It isn't there, or the system watches no more: the next pass tries again.
  }
}

function foldersIn(folder: string): string[] {
  const paths = ['', RECORD_DIR, REQUESTS_DIR, VOUCHERS_DIR, PAGES_DIR]
  try {
    const entries = readdirSync(join(folder, PAGES_DIR), { withFileTypes: true })
    const writers = entries.filter(
      (entry) => entry.isDirectory() && /^[0-9a-f]{32}$/.test(entry.name),
    )
    return [...paths, ...writers.slice(0, MOST_WRITERS).map(({ name }) => `${PAGES_DIR}/${name}`)]
  } catch {
    return paths
  }
}

function noteEvent(library: Watched, within: string, name: string | null) {
  const { folder, open, onChange } = library
  const path = name === null ? null : [within, name.replaceAll('\\', '/')].filter(Boolean).join('/')
  // Files on their way to their names, and the probes of each pass.
  if (path?.startsWith(TMP_DIR)) return
  locationFor(folder).noteChange(path)
  // A folder that went and came back is another one.
  if (path !== null && open?.has(path)) {
    close(open.get(path))
    open.delete(path)
  }
  if (within === '' || within === PAGES_DIR) watchNew(library)
  onChange()
}

function unwatch(libraryId: string) {
  const library = watched.get(libraryId)
  watched.delete(libraryId)
  if (library) closeAll(library)
}

function closeAll(library: Watched) {
  for (const watcher of library.open?.values() ?? []) close(watcher)
  library.open = null
}

function close(watcher: FSWatcher | undefined) {
  try {
    watcher?.close()
  } catch {} // It was closing already.
}
