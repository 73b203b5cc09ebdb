import { FolderInputSchema, FolderPatchSchema } from '../../../shared/schemas/folders.ts'
import { createFolder, deleteFolder, getFolders, updateFolder } from '../../library/folders.ts'
import { foldersSince } from '../../library/lists/listReads.ts'
import { answerNews } from '../answerRead.ts'
import {
  libraryOf,
  listScope,
  newsParam,
  notFound,
  requireLibraryOf,
  sinceParam,
  targetLibrary,
} from '../requestHelpers.ts'
import { route } from '../route.ts'

export const folderRoutes = [
  route('GET', '/folders', {}, (call) => {
    const news = newsParam(call)
    if (news !== null) return answerNews(call.response, 'folders', news)
    const scope = listScope(call)
    const since = sinceParam(call)
    return since === null ? getFolders(scope) : foldersSince(scope, since)
  }),
  route('POST', '/folders', { body: FolderInputSchema, status: 201 }, (call) =>
    createFolder(call.body, targetLibrary(call)),
  ),
  route('PATCH', '/folders/:id', { body: FolderPatchSchema }, ({ id, body }) => {
    const libraryId = requireLibraryOf('folder', id, 'Folder not found')
    return updateFolder(id, body, libraryId) ?? notFound('Folder not found')
  }),
  route('DELETE', '/folders/:id', { status: 204 }, ({ id, query }) => {
    const libraryId = libraryOf('folder', id)
    const recursive = query.recursive === 'true'
    if (libraryId !== null) deleteFolder(id, { recursive }, libraryId)
  }),
]
