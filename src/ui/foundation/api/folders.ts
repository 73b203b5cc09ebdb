import type { Begun } from '../../../shared/schemas/began.ts'
import type { FolderInput, FolderPatch } from '../../../shared/schemas/folders.ts'
import { ask, askForNews } from './ask.ts'
import { libraryForNew } from './defaultLibrary.ts'

export const folders = {
  news: (news: string) => askForNews('GET /folders?news', { news }),
  create: (input: FolderInput, libraryId?: string) =>
    ask('POST /folders', { libraryId: libraryForNew(input.parentId, libraryId) }, input),
  update: (id: string, patch: Begun<FolderPatch>) => ask('PATCH /folders/:id', { id }, patch),
  /** A folder with contents goes only with `recursive`. */
  delete: (id: string, recursive?: boolean) =>
    ask('DELETE /folders/:id', { id, recursive: recursive || null }),
}
