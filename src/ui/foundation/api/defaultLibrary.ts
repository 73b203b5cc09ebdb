// New items go into the library that the person is looking at, unless a folder says more.

let defaultLibraryId: string | null = null

export function setDefaultCreateLibrary(libraryId: string | null) {
  defaultLibraryId = libraryId
}

/**
 * The library that a new item names: none in a folder, which has its own. Where nothing names
 * one, the back end takes the personal library.
 */
export function libraryForNew(folderId?: string | null, libraryId?: string | null): string | null {
  return folderId ? null : (libraryId ?? defaultLibraryId)
}
