import { withBegan } from '../../../shared/schemas/began.ts'
import {
  PromptFromCodeInputSchema,
  PromptInputSchema,
  PromptPatchSchema,
} from '../../../shared/schemas/prompts.ts'
import { ResolveValuesSchema } from '../../../shared/schemas/variables.ts'
import { withPromptLibraryFields } from '../../library/libraryFields.ts'
import { firstItems } from '../../library/lists/firstItems.ts'
import { promptList } from '../../library/lists/lists.ts'
import {
  copyPrompt,
  createPrompt,
  deletePrompt,
  getPrompt,
  getPromptFile,
  getPromptFiles,
  getPromptFilesWithText,
  setPromptArchived,
  updatePrompt,
} from '../../library/prompts/prompts.ts'
import { restorePromptVersion } from '../../library/prompts/promptVersions.ts'
import { getPromptSetSteps, resolvePromptText } from '../../library/prompts/resolve.ts'
import { createPromptFromCode, updatePromptFromCode } from '../../library/prompts/saveFromCode.ts'
import { aiMarkerFor, newBlockAiMarkersFor } from '../aiMarkers.ts'
import { answerList, answerRead } from '../answerRead.ts'
import {
  firstParam,
  NOT_FOUND,
  notFound,
  requireLibraryOf,
  targetLibrary,
} from '../requestHelpers.ts'
import { route } from '../route.ts'
import { toSave } from '../textsToSave.ts'
import { withUnfilled } from '../unfilled.ts'
import { itemRoutes } from './items.ts'

const libraryOfPrompt = (id: string) => requireLibraryOf('prompt', id, NOT_FOUND.prompt)

export const promptRoutes = [
  route('GET', '/prompts', {}, (call) => {
    const { response, query } = call
    const archived = query.archived === 'true'
    const first = firstParam(call, 'prompt')
    if (first !== null) return firstItems(promptList(false), first)
    return answerList(
      call,
      archived ? 'archived-prompts' : 'prompts',
      (scope) => answerRead(response, 'prompts', scope, archived),
      (scope, cursor) => answerRead(response, 'promptsSince', scope, archived, cursor),
    )
  }),

  route('GET', '/prompts/:id', {}, ({ id }) => {
    const prompt = getPrompt(id, libraryOfPrompt(id)) ?? notFound(NOT_FOUND.prompt)
    return withPromptLibraryFields([prompt])[0]
  }),

  route('POST', '/prompts', { body: PromptInputSchema, ai: true, status: 201 }, async (call) => {
    const save = await toSave('prompt', call.body)
    const marker = aiMarkerFor(call.aiRuns, 'prompt', null)
    return withUnfilled('prompt', createPrompt(save, targetLibrary(call), marker))
  }),

  route(
    'POST',
    '/prompts/from-code',
    { body: PromptFromCodeInputSchema, ai: true, status: 201 },
    async (call) => {
      const save = await toSave('code', call.body)
      const marker = aiMarkerFor(call.aiRuns, 'prompt', null)
      const newBlocks = newBlockAiMarkersFor(call.aiRuns)
      return withUnfilled(
        'prompt',
        createPromptFromCode(save, targetLibrary(call), marker, newBlocks),
      )
    },
  ),

  route(
    'PATCH',
    '/prompts/:id/from-code',
    { body: withBegan(PromptFromCodeInputSchema), ai: true },
    async ({ id, body, aiRuns }) => {
      const libraryId = libraryOfPrompt(id)
      const marker = aiMarkerFor(aiRuns, 'prompt', id)
      const newBlocks = newBlockAiMarkersFor(aiRuns)
      const save = await toSave('code', body, id, libraryId)
      const prompt = updatePromptFromCode(id, save, libraryId, marker, newBlocks)
      return withUnfilled('prompt', prompt ?? notFound(NOT_FOUND.prompt))
    },
  ),

  route(
    'PATCH',
    '/prompts/:id',
    { body: withBegan(PromptPatchSchema), ai: true },
    async ({ id, body, aiRuns }) => {
      const libraryId = libraryOfPrompt(id)
      const marker = aiMarkerFor(aiRuns, 'prompt', id)
      const save = await toSave('prompt', body, id, libraryId)
      const prompt = updatePrompt(id, save, libraryId, marker)
      return withUnfilled('prompt', prompt ?? notFound(NOT_FOUND.prompt))
    },
  ),

  ...itemRoutes('prompt', {
    copy: copyPrompt,
    setArchived: setPromptArchived,
    remove: deletePrompt,
  }),

  route('GET', '/prompts/:id/resolve', {}, ({ id, query }) => {
    const options = { preview: query.preview === '1', asStep: query.step === '1' }
    return resolvePromptText(id, libraryOfPrompt(id), {}, options) ?? notFound(NOT_FOUND.prompt)
  }),
  route(
    'POST',
    '/prompts/:id/resolve',
    { body: ResolveValuesSchema },
    async ({ id, body }) =>
      resolvePromptText(id, libraryOfPrompt(id), await toSave('answers', body)) ??
      notFound(NOT_FOUND.prompt),
  ),

  route('GET', '/prompts/:id/steps', {}, ({ id }) => {
    const missing = 'Prompt set not found'
    return getPromptSetSteps(id, requireLibraryOf('prompt', id, missing)) ?? notFound(missing)
  }),

  route('POST', '/prompts/:id/versions/:versionId/restore', {}, ({ id, params }) => {
    const missing = 'Prompt or version not found'
    const libraryId = requireLibraryOf('prompt', id, missing)
    return restorePromptVersion(id, params.versionId, libraryId) ?? notFound(missing)
  }),

  route('GET', '/prompts/:id/files', {}, ({ id, query }) => {
    const withText = query.withText === '1' || query.withText === 'true'
    const read = withText ? getPromptFilesWithText : getPromptFiles
    return read(id, libraryOfPrompt(id)) ?? notFound(NOT_FOUND.prompt)
  }),
  route('GET', '/prompts/:id/files/:fileId', {}, ({ id, params }) => {
    const libraryId = libraryOfPrompt(id)
    return getPromptFile(id, params.fileId, libraryId) ?? notFound('File not found')
  }),
]
