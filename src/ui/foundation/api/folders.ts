import type { Folder, ListDelta } from '../../../shared/items.ts'
import type { FolderInput, FolderPatch } from '../../../shared/schemas/folders.ts'
import { pathSegment } from '../../../shared/schemas/ids.ts'
import { createLibraryQuery } from './createLibrary.ts'
import { request, sendJson } from './request.ts'

const pathOf = (id: string) => `/folders/${pathSegment(id)}`

export const folders = {
  getAll: () => request<Folder[]>('/folders'),
  since: (cursor: string) =>
    request<ListDelta<Folder>>(`/folders?since=${encodeURIComponent(cursor)}`),
  create: (input: FolderInput, libraryId?: string) =>
    sendJson<Folder>('POST', `/folders${createLibraryQuery(input.parentId, libraryId)}`, input),
  update: async (id: string, patch: FolderPatch) => sendJson<Folder>('PATCH', pathOf(id), patch),
  /** A folder with contents goes only with `recursive`. */
  delete: async (id: string, recursive = false) =>
    sendJson('DELETE', pathOf(id) + (recursive ? '?recursive=true' : '')),
}
