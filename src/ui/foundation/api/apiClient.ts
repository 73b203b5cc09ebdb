import type { Note, VersionCounts, VersionCountsDelta } from '../../../shared/items.ts'
import { pathSegment } from '../../../shared/schemas/ids.ts'
import type { NotePatch } from '../../../shared/schemas/notes.ts'
import type { SearchResults } from '../../../shared/schemas/search.ts'
import { blocks } from './blocks.ts'
import { folders } from './folders.ts'
import {
  authors,
  identity,
  libraries,
  notifications,
  profile,
  raters,
  recentlyDeleted,
} from './libraries.ts'
import { prompts, skills } from './prompts.ts'
import { request, requestFile, sendJson } from './request.ts'
import { apiToken, appLock, config, extensionToken, mcpClients, settings } from './settings.ts'
import { rememberedValues, variables } from './variables.ts'

interface Health {
  status: 'ok'
  version: string
  localModelRuntime: { name: string; licence: string; licenceUrl: string; tag: string }
  schemaVersion: number
  instanceId: string
}

const health = { get: () => request<Health>('/health') }

interface SearchFields {
  query?: string
  entityType?: ('block' | 'prompt' | 'variable')[]
  tags?: string[]
  includeArchived?: boolean
  limit?: number
  offset?: number
}

const search = {
  query({ query, entityType = [], tags = [], includeArchived, limit, offset }: SearchFields) {
    const fields = new URLSearchParams()
    if (query) fields.append('query', query)
    for (const type of entityType) fields.append('entityType', type)
    for (const tag of tags) fields.append('tags', tag)
    if (includeArchived) fields.append('includeArchived', 'true')
    if (limit !== undefined) fields.append('limit', String(limit))
    if (offset !== undefined) fields.append('offset', String(offset))
    return request<SearchResults>(`/search?${fields}`)
  },
}

/** How many versions each block and prompt has. */
const versionCounts = {
  get: () => request<VersionCounts>('/version-counts'),
  since: (cursor: string) =>
    request<VersionCountsDelta>(`/version-counts?since=${encodeURIComponent(cursor)}`),
}

const notes = {
  update: async (id: string, patch: NotePatch) =>
    sendJson<Note>('PATCH', `/notes/${pathSegment(id)}`, patch),
  delete: async (id: string) => sendJson('DELETE', `/notes/${pathSegment(id)}`),
}

const expectedOutputs = {
  delete: async (id: string) => sendJson('DELETE', `/expected-outputs/${pathSegment(id)}`),
  /** The attached file, to show through an object address. */
  attachment: async (id: string) => requestFile(`/expected-outputs/${pathSegment(id)}/attachment`),
}

/** Every call of the interface to the back end, in groups named after what they act on. */
export const apiClient = {
  health,
  config,
  blocks,
  prompts,
  skills,
  folders,
  variables,
  rememberedValues,
  search,
  settings,
  versionCounts,
  apiToken,
  extensionToken,
  mcpClients,
  appLock,
  notes,
  expectedOutputs,
  libraries,
  recentlyDeleted,
  profile,
  identity,
  authors,
  raters,
  notifications,
}
