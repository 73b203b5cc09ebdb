import { START_AGAIN_PATH } from '../../../shared/apiAddress.ts'
import type { Begun } from '../../../shared/schemas/began.ts'
import type { ItemsChangeInput } from '../../../shared/schemas/itemChanges.ts'
import type { NotePatch } from '../../../shared/schemas/notes.ts'
import { saveBegun } from '../overtakenSaves.ts'
import { takeTurns } from '../takeTurns.ts'
import { ai } from './ai.ts'
import { ask, askForFile } from './ask.ts'
import { blocks } from './blocks.ts'
import { chats } from './chats.ts'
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
import { request } from './request.ts'
import { apiToken, appLock, config, extensionToken, mcpClients, settings } from './settings.ts'
import { rememberedValues, variables } from './variables.ts'
import { webHistory } from './webHistory.ts'
import { backup, packs, workspace } from './workspace.ts'

const health = { get: () => ask('GET /health') }

/** For a back end that could only tell why it hasn't started. `anew`: with a new library, where one has gone. */
const startAgain = ({ anew = false } = {}) =>
  request<void>(`${START_AGAIN_PATH}${anew ? '?anew' : ''}`, { method: 'POST' })

interface SearchFields {
  query?: string
  entityType?: ('block' | 'prompt' | 'variable')[]
  tags?: string[]
  includeArchived?: boolean
  beyondLists?: boolean
  limit?: number
  offset?: number
}

const search = {
  query: (
    { query, entityType, tags, includeArchived, beyondLists, limit, offset }: SearchFields,
    signal?: AbortSignal,
  ) =>
    ask(
      'GET /search',
      {
        query: query || null,
        entityType,
        tags,
        includeArchived: includeArchived || null,
        beyondLists: beyondLists || null,
        limit,
        offset,
      },
      undefined,
      signal,
    ),
}

/** Many blocks and prompts in one request. */
const items = {
  change: (input: ItemsChangeInput) => ask('POST /items/change', {}, input),
  planMove: (items: ItemsChangeInput['items'], libraryId: string) =>
    ask('POST /items/move-plan', {}, { items, libraryId }),
}

/** How many versions each block and prompt has. */
const versionCounts = {
  get: () => ask('GET /version-counts'),
  news: (news: string) => ask('GET /version-counts?news', { news }),
}

const notes = {
  update: (id: string, patch: Begun<NotePatch>) =>
    saveBegun(patch, (patch) => ask('PATCH /notes/:id', { id }, patch)),
  delete: (id: string) => ask('DELETE /notes/:id', { id }),
}

const expectedOutputs = {
  delete: (id: string) => ask('DELETE /expected-outputs/:id', { id }),
  /** The attached file, to show through an object address. */
  attachment: (id: string) => askForFile('GET /expected-outputs/:id/attachment', { id }),
}

/** What stands in forms, and isn't saved yet; only the interface knows its shape. */
const typedTexts = {
  get: () => ask('GET /typed-texts'),
  keep: (texts: readonly unknown[]) => ask('PUT /typed-texts', {}, texts),
}

const syncInTurn = takeTurns()
let nextSync: Promise<void> | null = null
const sync = {
  /**
   * Answers when every library with a shared folder has what lies there. One request runs and one
   * waits at most: while a drive doesn't answer, they would take the connections of all others.
   */
  now: () => {
    nextSync ??= syncInTurn(() => {
      nextSync = null
      return ask('POST /sync/now')
    })
    return nextSync
  },
}

/** Every call of the interface to the back end, in groups named after what they act on. */
export const apiClient = {
  health,
  startAgain,
  config,
  blocks,
  prompts,
  items,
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
  ai,
  chats,
  notes,
  expectedOutputs,
  typedTexts,
  libraries,
  recentlyDeleted,
  profile,
  identity,
  authors,
  raters,
  notifications,
  sync,
  packs,
  workspace,
  backup,
  webHistory,
}
