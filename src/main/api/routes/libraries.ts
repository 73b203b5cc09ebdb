import { PurgeDeletedInputSchema } from '../../../shared/schemas/deletedItems.ts'
import { ItemsChangeInputSchema, MovePlanInputSchema } from '../../../shared/schemas/itemChanges.ts'
import {
  LibraryInputSchema,
  LibraryPatchSchema,
  ProfilePatchSchema,
} from '../../../shared/schemas/libraries.ts'
import { MoveBlockInputSchema, MovePromptInputSchema } from '../../../shared/schemas/moves.ts'
import { itemsThatStay, takeOffThisPc } from '../../bundles/copyUnshared.ts'
import { withBlockLibraryFields, withPromptLibraryFields } from '../../library/libraryFields.ts'
import { planMove } from '../../library/movePlan.ts'
import { moveBlock, movePrompt } from '../../library/moves.ts'
import {
  getRecentlyDeleted,
  libraryOfDeletedItem,
  purgeDeletedItems,
  restoreDeletedItem,
} from '../../library/recentlyDeleted.ts'
import {
  confirmRecoveryKit,
  getIdentityStatus,
  getProfile,
  updateProfile,
} from '../../storage/identity.ts'
import {
  createLibrary,
  getLibrary,
  isLibraryVisible,
  LIBRARY_MESSAGES,
  listLibraries,
} from '../../storage/libraries.ts'
import { getAiAppChangeCounts } from '../../storage/writeRules.ts'
import { changeLibrary, shareOwnName } from '../../sync/flows/memberActions.ts'
import { answerRead } from '../answerRead.ts'
import { changeItems } from '../changeItems.ts'
import { HttpError } from '../errors.ts'
import {
  assertVisible,
  isEntityType,
  listScope,
  NOT_FOUND,
  notFound,
  requireLibraryOf,
} from '../requestHelpers.ts'
import { route } from '../route.ts'
import { withUnfilled } from '../unfilled.ts'

export const libraryRoutes = [
  route('GET', '/libraries', {}, () =>
    listLibraries().filter((library) => isLibraryVisible(library.id)),
  ),
  route('POST', '/libraries', { body: LibraryInputSchema, status: 201 }, ({ body }) =>
    createLibrary(body),
  ),
  route('GET', '/libraries/:id', {}, ({ id }) => {
    assertVisible(id)
    const library = getLibrary(id) ?? notFound(LIBRARY_MESSAGES.libraryNotFound)
    return { ...library, aiAppChanges: getAiAppChangeCounts(id) }
  }),
  route('GET', '/libraries/:id/own-prompts', {}, ({ id, response }) => {
    assertVisible(id)
    return answerRead(response, 'ownPromptsUsing', id)
  }),
  route('PATCH', '/libraries/:id', { body: LibraryPatchSchema }, ({ id, body }) =>
    changeLibrary(id, body),
  ),
  route('GET', '/libraries/:id/unshared', {}, ({ id }) => {
    assertVisible(id)
    return itemsThatStay(id)
  }),
  route('DELETE', '/libraries/:id', { status: 204 }, ({ id }) => takeOffThisPc(id)),

  route('POST', '/blocks/:id/move', { body: MoveBlockInputSchema }, ({ id, body }) => {
    requireLibraryOf('block', id, NOT_FOUND.block)
    assertVisible(body.libraryId)
    const { libraryId, folderId, ...options } = body
    const block = moveBlock(id, libraryId, folderId, options) ?? notFound(NOT_FOUND.block)
    return withUnfilled('block', withBlockLibraryFields([block])[0])
  }),
  route('POST', '/prompts/:id/move', { body: MovePromptInputSchema }, ({ id, body }) => {
    requireLibraryOf('prompt', id, NOT_FOUND.prompt)
    assertVisible(body.libraryId)
    const { libraryId, folderId, ...options } = body
    const moved = movePrompt(id, libraryId, folderId, options) ?? notFound(NOT_FOUND.prompt)
    const [prompt] = withPromptLibraryFields([moved.prompt])
    return { ...moved, prompt: withUnfilled('prompt', prompt) }
  }),

  route('POST', '/items/change', { body: ItemsChangeInputSchema }, ({ body }) => changeItems(body)),
  route('POST', '/items/move-plan', { body: MovePlanInputSchema }, ({ body }) => {
    assertVisible(body.libraryId)
    return planMove(body.items, body.libraryId)
  }),

  route('GET', '/recently-deleted', {}, (call) => getRecentlyDeleted(listScope(call))),
  route('POST', '/recently-deleted/:entityType/:id/restore', {}, ({ id, params }) => {
    const missing = 'Deleted item not found'
    const { entityType } = params
    if (!isEntityType(entityType)) return notFound(missing)
    const libraryId = libraryOfDeletedItem(entityType, id)
    if (libraryId === null || !isLibraryVisible(libraryId)) return notFound(missing)
    return restoreDeletedItem(entityType, id) ?? notFound(missing)
  }),
  route('POST', '/recently-deleted/purge', { body: PurgeDeletedInputSchema }, ({ body }) =>
    purgeDeletedItems(body.items),
  ),

  route('GET', '/profile', {}, () => getProfile()),
  route('PATCH', '/profile', { body: ProfilePatchSchema }, ({ body }) => {
    const profile = updateProfile(body)
    if (body.displayName !== undefined) void shareOwnName()
    return profile
  }),
  route('GET', '/identity', {}, () => getIdentityStatus()),
  route('POST', '/identity/kit-confirmed', {}, () => {
    if (getIdentityStatus().exists) return confirmRecoveryKit()
    throw new HttpError(409, 'There is no recovery kit to confirm yet.')
  }),
]
