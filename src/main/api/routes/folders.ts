import { withBegan } from '../../../shared/schemas/began.ts'
import {
  FolderDeletionSchema,
  FolderInputSchema,
  FolderPatchSchema,
} from '../../../shared/schemas/folders.ts'
import { deleteFolder, deleteFolderWith } from '../../library/deleteFolder.ts'
import { createFolder, getFolders, updateFolder } from '../../library/folders.ts'
import { foldersSince } from '../../library/lists/listReads.ts'
import { answerList } from '../answerRead.ts'
import { libraryOf, notFound, requireLibraryOf, targetLibrary } from '../requestHelpers.ts'
import { route } from '../route.ts'

export const folderRoutes = [
  route('GET', '/folders', {}, (call) => answerList(call, 'folders', getFolders, foldersSince)),
  route('POST', '/folders', { body: FolderInputSchema, status: 201 }, (call) =>
    createFolder(call.body, targetLibrary(call)),
  ),
  route('PATCH', '/folders/:id', { body: withBegan(FolderPatchSchema) }, ({ id, body }) => {
    const libraryId = requireLibraryOf('folder', id, 'Folder not found')
    return updateFolder(id, body, libraryId) ?? notFound('Folder not found')
  }),
  route('DELETE', '/folders/:id', { body: FolderDeletionSchema, status: 204 }, async (call) => {
    const { id, query, body } = call
    const libraryId = libraryOf('folder', id)
    if (libraryId === null) return
    if (body) await deleteFolderWith(id, body.contents, libraryId)
    else await deleteFolder(id, { recursive: query.recursive === 'true' }, libraryId)
  }),
]
