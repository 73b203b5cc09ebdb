import {
  RuntimeHistoryInputSchema,
  VariableInputSchema,
  VariablePatchSchema,
} from '../../../shared/schemas/variables.ts'
import { variablesSince } from '../../library/listReads.ts'
import {
  clearRuntimeValueHistory,
  getRuntimeValueHistory,
  rememberRuntimeValues,
} from '../../library/runtimeValues.ts'
import {
  getUnresolvedVariables,
  getVariablesWithUsedBy,
  getVariableWithUsedBy,
} from '../../library/variableReports.ts'
import { createVariable, deleteVariable, updateVariable } from '../../library/variables.ts'
import { RUNTIME_HISTORY_PATH } from '../accessRules.ts'
import { HttpError } from '../errors.ts'
import {
  libraryOf,
  listScope,
  notFound,
  requireLibraryOf,
  sinceParam,
  targetLibrary,
} from '../requestHelpers.ts'
import { route } from '../route.ts'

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

  route('GET', '/variables', {}, (call) => {
    const scope = listScope(call)
    const since = sinceParam(call)
    return since === null ? getVariablesWithUsedBy(scope) : variablesSince(scope, since)
  }),
  route('GET', '/variables/:id', {}, ({ id }) => {
    const libraryId = requireLibraryOf('variable', id, NOT_FOUND)
    return getVariableWithUsedBy(id, libraryId) ?? notFound(NOT_FOUND)
  }),
  route('GET', '/unresolved-variables', {}, () => getUnresolvedVariables()),
  route('POST', '/variables', { body: VariableInputSchema, status: 201 }, (call) =>
    createVariable(call.body, targetLibrary(call)),
  ),
  route('PATCH', '/variables/:id', { body: VariablePatchSchema }, ({ id, body }) => {
    const libraryId = requireLibraryOf('variable', id, NOT_FOUND)
    return updateVariable(id, body, libraryId) ?? notFound(NOT_FOUND)
  }),
  route('DELETE', '/variables/:id', { status: 204 }, ({ id }) => {
    const libraryId = libraryOf('variable', id)
    if (libraryId !== null) deleteVariable(id, libraryId)
  }),
]

function oneName(given: unknown): string {
  return typeof given === 'string' ? given.trim() : ''
}
