/** The shared folders in use, and who hears when a library gets another one. */

import { type FolderLocation, syncHost } from '../host.ts'

const locations = new Map<string, FolderLocation>()
let listener: (() => void) | null = null

/** Everybody who names a folder shares its store, and so takes turns. */
export function locationFor(folder: string): FolderLocation {
  return locations.getOrInsertComputed(folder, syncHost().openFolder)
}

export function setLocationListener(listen: (() => void) | null) {
  listener = listen
}

/** After a library's folder was connected, changed or given up. */
export function locationChanged() {
  listener?.()
}
