import { BlockInputSchema, BlockPatchSchema } from '../../../shared/schemas/blocks.ts'
import {
  copyBlock,
  createBlock,
  deleteBlock,
  getBlockVersions,
  getBlockWithUsedBy,
  getEmbeddedBlocks,
  setBlockArchived,
  updateBlock,
} from '../../library/blocks/blocks.ts'
import { withBlockLibraryFields } from '../../library/libraryFields.ts'
import { blocksSince, listBlocks, versionCountsSince } from '../../library/listReads.ts'
import { getVersionCounts } from '../../library/prompts/promptVersions.ts'
import { aiMarkerFor } from '../aiMarkers.ts'
import {
  listScope,
  NOT_FOUND,
  notFound,
  requireLibraryOf,
  sinceParam,
  targetLibrary,
} from '../requestHelpers.ts'
import { route } from '../route.ts'
import { itemRoutes } from './items.ts'

const libraryOfBlock = (id: string) => requireLibraryOf('block', id, NOT_FOUND.block)

export const blockRoutes = [
  route('GET', '/blocks', {}, (call) => {
    const scope = listScope(call)
    const since = sinceParam(call)
    const archived = call.query.archived === 'true'
    if (call.query.embedded === 'true' && !archived) {
      return withBlockLibraryFields(getEmbeddedBlocks(scope))
    }
    return since === null ? listBlocks(scope, archived) : blocksSince(scope, archived, since)
  }),

  route('GET', '/blocks/:id', {}, ({ id }) => {
    const block = getBlockWithUsedBy(id, libraryOfBlock(id)) ?? notFound(NOT_FOUND.block)
    return withBlockLibraryFields([block])[0]
  }),

  route('POST', '/blocks', { body: BlockInputSchema, ai: true, status: 201 }, (call) =>
    createBlock(call.body, targetLibrary(call), aiMarkerFor(call.aiRuns, 'block', null)),
  ),

  route('PATCH', '/blocks/:id', { body: BlockPatchSchema, ai: true }, ({ id, body, aiRuns }) => {
    const libraryId = libraryOfBlock(id)
    const marker = aiMarkerFor(aiRuns, 'block', id)
    return updateBlock(id, body, libraryId, marker) ?? notFound(NOT_FOUND.block)
  }),

  ...itemRoutes('block', {
    copy: copyBlock,
    setArchived: setBlockArchived,
    remove: deleteBlock,
    versions: getBlockVersions,
  }),

  route('GET', '/version-counts', {}, (call) => {
    const scope = listScope(call)
    const since = sinceParam(call)
    return since === null ? getVersionCounts(scope) : versionCountsSince(scope, since)
  }),
]
