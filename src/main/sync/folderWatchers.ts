/**
 * Tells when something changes in the shared folders, so that nobody has to wait for the next look at
 * them. Opening a watch on a drive that doesn't answer would stop the whole program: callers watch a
 * folder only once a pass has reached it.
 */

import { type FSWatcher, watch } from 'node:fs'
import { locationFor } from './folder/locations.ts'
import { TMP_DIR } from './format/layout.ts'

/** Without a watcher: it failed. Until `retryFailedWatches`, it might do so after every pass. */
type Watched = { folder: string; watcher: FSWatcher | null }
const watchers = new Map<string, Watched>()

/** Null: the library's folder isn't watched any more. */
export function watchFolder(libraryId: string, folder: string | null, onChange: () => void) {
  if (watchers.get(libraryId)?.folder === folder) return
  unwatch(libraryId)
  if (folder === null) return
  let watcher: FSWatcher
  try {
    watcher = watch(folder, { recursive: true, persistent: false })
  } catch {
    return // The next pass tries again.
  }
  watchers.set(libraryId, { folder, watcher })
  watcher.on('change', (_event, name) => {
    const path = name === null ? null : String(name).replaceAll('\\', '/')
    // Files on their way to their names, and the probes of each pass.
    if (path?.startsWith(TMP_DIR)) return
    locationFor(folder).noteChange(path)
    onChange()
  })
  watcher.on('error', () => {
    if (watchers.get(libraryId)?.watcher !== watcher) return
    unwatch(libraryId)
    watchers.set(libraryId, { folder, watcher: null })
    onChange()
  })
}

export function retryFailedWatches() {
  for (const [libraryId, { watcher }] of watchers) if (!watcher) watchers.delete(libraryId)
}

export function watchedLibraries(): string[] {
  return [...watchers.keys()]
}

export function unwatchAll() {
  for (const libraryId of watchedLibraries()) unwatch(libraryId)
}

function unwatch(libraryId: string) {
  const watched = watchers.get(libraryId)
  watchers.delete(libraryId)
  try {
    watched?.watcher?.close()
  } catch {} // It was closing already.
}
