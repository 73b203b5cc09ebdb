import type { ListDelta, Variable } from '../../../shared/items.ts'
import { pathSegment } from '../../../shared/schemas/ids.ts'
import type {
  ListedVariable,
  VariableInput,
  VariablePatch,
} from '../../../shared/schemas/variables.ts'
import type { UnresolvedVariables } from '../../../shared/text/variableUsage.ts'
import { libraryQuery } from './createLibrary.ts'
import { request, sendJson } from './request.ts'

const pathOf = (id: string) => `/variables/${pathSegment(id)}`

export const variables = {
  getAll: () => request<ListedVariable[]>('/variables'),
  since: (cursor: string) =>
    request<ListDelta<ListedVariable>>(`/variables?since=${encodeURIComponent(cursor)}`),
  get: async (id: string) => request<ListedVariable>(pathOf(id)),
  getUnresolved: () => request<UnresolvedVariables>('/unresolved-variables'),
  /** Without a library it goes into the personal one, whatever the person is looking at. */
  create: (input: VariableInput, libraryId?: string) =>
    sendJson<Variable>('POST', `/variables${libraryQuery(libraryId)}`, input),
  update: async (id: string, patch: VariablePatch) =>
    sendJson<Variable>('PATCH', pathOf(id), patch),
  delete: async (id: string) => sendJson('DELETE', pathOf(id)),
}

const historyOf = (name: string) => `/variables/runtime/history?name=${encodeURIComponent(name)}`

/** What was typed before for variables that ask each time. */
export const rememberedValues = {
  /** The newest first. */
  async get(name: string): Promise<string[]> {
    const { values } = await request<{ values: string[] }>(historyOf(name))
    return values
  },
  remember: (entries: { name: string; value: string }[]) =>
    sendJson('POST', '/variables/runtime/history', { entries }),
  forget: (name: string) => sendJson('DELETE', historyOf(name)),
}
