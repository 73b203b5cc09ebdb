import { withBegan } from '../../../shared/schemas/began.ts'
import {
  RuntimeHistoryInputSchema,
  VariableInputSchema,
  VariablePatchSchema,
} from '../../../shared/schemas/variables.ts'
import {
  clearRuntimeValueHistory,
  getRuntimeValueHistory,
  rememberRuntimeValues,
} from '../../library/variables/runtimeValues.ts'
import { unresolvedNews } from '../../library/variables/variableReports.ts'
import {
  createVariable,
  deleteVariable,
  getVariable,
  updateVariable,
} from '../../library/variables/variables.ts'
import { RUNTIME_HISTORY_PATH } from '../accessRules.ts'
import { answerList, answerRead, FEW_CHANGES } from '../answerRead.ts'
import { HttpError } from '../errors.ts'
import {
  libraryOf,
  newsParam,
  notFound,
  requireLibraryOf,
  targetLibrary,
} from '../requestHelpers.ts'
import { route } from '../route.ts'
import { toSave } from '../textsToSave.ts'

const NOT_FOUND = 'Variable not found'

export const variableRoutes = [
  route('GET', RUNTIME_HISTORY_PATH, {}, ({ query }) => {
    const name = oneName(query.name)
    if (name === '') throw new HttpError(400, 'name is required')
    return { values: getRuntimeValueHistory(name) }
  }),
  route(
    'POST',
    RUNTIME_HISTORY_PATH,
    { body: RuntimeHistoryInputSchema, status: 204 },
    ({ body }) => {
      rememberRuntimeValues(body.entries.map(({ name, value }) => ({ name: name.trim(), value })))
    },
  ),
  // Without a usable name, every remembered value is forgotten.
  route('DELETE', RUNTIME_HISTORY_PATH, { status: 204 }, ({ query }) =>
    clearRuntimeValueHistory(oneName(query.name) || null),
  ),

  route('GET', '/variables', {}, (call) =>
    answerList(
      call,
      'variables',
      (scope) => answerRead(call.response, 'variables', scope),
      (scope, cursor) => answerRead(call.response, 'variablesSince', scope, cursor),
    ),
  ),
  route('GET', '/variables/:id', {}, ({ id, response }) => {
    const libraryId = requireLibraryOf('variable', id, NOT_FOUND)
    return answerRead(response, 'variable', id, libraryId)
  }),
  route('GET', '/unresolved-variables', {}, (call) => {
    const news = newsParam(call)
    if (news === null) return answerRead(call.response, 'unresolvedVariables')
    return unresolvedNews(news, FEW_CHANGES) ?? answerRead(call.response, 'unresolvedNews', news)
  }),
  route('POST', '/variables', { body: VariableInputSchema, status: 201 }, async (call) =>
    createVariable(await toSave('variable', call.body), targetLibrary(call)),
  ),
  route(
    'PATCH',
    '/variables/:id',
    { body: withBegan(VariablePatchSchema) },
    async ({ id, body }) => {
      const libraryId = requireLibraryOf('variable', id, NOT_FOUND)
      const save = await toSave('variable', body, getVariable(id, libraryId))
      return updateVariable(id, save, libraryId) ?? notFound(NOT_FOUND)
    },
  ),
  route('DELETE', '/variables/:id', { status: 204 }, ({ id }) => {
    const libraryId = libraryOf('variable', id)
    if (libraryId !== null) deleteVariable(id, libraryId)
  }),
]

function oneName(given: unknown): string {
  return typeof given === 'string' ? given.trim() : ''
}
