import { withBegan } from '../../../shared/schemas/began.ts'
import { BlockInputSchema, BlockPatchSchema } from '../../../shared/schemas/blocks.ts'
import {
  copyBlock,
  createBlock,
  deleteBlock,
  getBlocksById,
  getBlockWithUsedBy,
  setBlockArchived,
  updateBlock,
} from '../../library/blocks/blocks.ts'
import { withBlockLibraryFields } from '../../library/libraryFields.ts'
import { firstItems } from '../../library/lists/firstItems.ts'
import { versionCountNews } from '../../library/lists/listNews.ts'
import { blockList } from '../../library/lists/lists.ts'
import { aiMarkerFor } from '../aiMarkers.ts'
import { answerList, answerRead, FEW_CHANGES } from '../answerRead.ts'
import {
  firstParam,
  idsParam,
  listScope,
  NOT_FOUND,
  newsParam,
  notFound,
  requireLibraryOf,
  sinceParam,
  targetLibrary,
} from '../requestHelpers.ts'
import { route } from '../route.ts'
import { toSave } from '../textsToSave.ts'
import { withUnfilled } from '../unfilled.ts'
import { itemRoutes } from './items.ts'

const libraryOfBlock = (id: string) => requireLibraryOf('block', id, NOT_FOUND.block)

export const blockRoutes = [
  route('GET', '/blocks', {}, (call) => {
    const { response, query } = call
    const archived = query.archived === 'true'
    const ids = idsParam(call)
    if (ids !== null) return withBlockLibraryFields(getBlocksById(ids))
    const first = firstParam(call, 'block')
    if (first !== null) return firstItems(blockList(false), first)
    if (query.embedded === 'true' && !archived) {
      const scope = listScope(call)
      // They are always answered whole; a cursor that is none is still refused.
      sinceParam(call)
      return answerRead(response, 'embeddedBlocks', scope)
    }
    return answerList(
      call,
      archived ? 'archived-blocks' : 'blocks',
      (scope) => answerRead(response, 'blocks', scope, archived),
      (scope, cursor) => answerRead(response, 'blocksSince', scope, archived, cursor),
    )
  }),

  route('GET', '/blocks/:id', {}, ({ id }) => {
    const block = getBlockWithUsedBy(id, libraryOfBlock(id)) ?? notFound(NOT_FOUND.block)
    return withBlockLibraryFields([block])[0]
  }),

  route('POST', '/blocks', { body: BlockInputSchema, ai: true, status: 201 }, async (call) => {
    const save = await toSave('block', call.body)
    const marker = aiMarkerFor(call.aiRuns, 'block', null)
    return withUnfilled('block', createBlock(save, targetLibrary(call), marker))
  }),

  route(
    'PATCH',
    '/blocks/:id',
    { body: withBegan(BlockPatchSchema), ai: true },
    async ({ id, body, aiRuns }) => {
      const libraryId = libraryOfBlock(id)
      const marker = aiMarkerFor(aiRuns, 'block', id)
      const save = await toSave('block', body, id, libraryId)
      const block = updateBlock(id, save, libraryId, marker)
      return withUnfilled('block', block ?? notFound(NOT_FOUND.block))
    },
  ),

  ...itemRoutes('block', {
    copy: copyBlock,
    setArchived: setBlockArchived,
    remove: deleteBlock,
  }),

  route('GET', '/version-counts', {}, (call) => {
    const news = newsParam(call)
    if (news !== null) {
      const counts = versionCountNews(news, FEW_CHANGES)
      return counts ?? answerRead(call.response, 'versionCountNews', news)
    }
    const scope = listScope(call)
    const since = sinceParam(call)
    if (since === null) return answerRead(call.response, 'versionCounts', scope)
    return answerRead(call.response, 'versionCountsSince', scope, since)
  }),
]
