/*
 * Reads and changes folders through the route helpers; an update hands `saveBegun` both the patch
 * and the request that sends it.
 */
import type { Begun } from '../../../shared/schemas/began.ts'
import type { FolderContents, FolderInput, FolderPatch } from '../../../shared/schemas/folders.ts'
import { saveBegun } from '../overtakenSaves.ts'
import { ask, askForNews } from './ask.ts'

export const folders = {
  news: (news: string) => askForNews('GET /folders?news', { news }),
  // The route has no `:libraryId`, so the library goes into the query, beside the body.
  create: (input: FolderInput, libraryId: string) => ask('POST /folders', { libraryId }, input),
  update: (id: string, patch: Begun<FolderPatch>) =>
    saveBegun(patch, (patch) => ask('PATCH /folders/:id', { id }, patch)),
  /** What lies in it goes with it, but nothing that isn't named. */
  delete: (id: string, contents: FolderContents) =>
    ask('DELETE /folders/:id', { id }, { contents }),
}
