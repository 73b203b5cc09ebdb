// New items go into the library that the person is looking at, unless a folder says more.

let defaultLibraryId: string | null = null

export function setDefaultCreateLibrary(libraryId: string | null) {
  defaultLibraryId = libraryId
}

export function getDefaultCreateLibrary(): string | null {
  return defaultLibraryId
}

/** The query that names a new item's library; none for an item in a folder, which has its own. */
export function createLibraryQuery(folderId?: string | null, libraryId?: string | null): string {
  return folderId ? '' : libraryQuery(libraryId ?? defaultLibraryId)
}

/** Without a library, the back end takes the personal one. */
export function libraryQuery(libraryId?: string | null): string {
  return libraryId ? `?libraryId=${encodeURIComponent(libraryId)}` : ''
}
