import type {
  Block,
  EntityType,
  IdentityStatus,
  Library,
  Profile,
  Prompt,
} from '../../../shared/items.ts'
import type { PurgeResult, RecentlyDeletedItem } from '../../../shared/schemas/deletedItems.ts'
import { pathSegment } from '../../../shared/schemas/ids.ts'
import type {
  LibrariesOverview,
  LibraryInput,
  LibraryPatch,
} from '../../../shared/schemas/libraries.ts'
import type { MovedBlock, PromptMoveResult } from '../../../shared/schemas/moves.ts'
import type { NotificationItem } from '../../../shared/schemas/notifications.ts'
import type { AuthorDirectory, Raters } from '../../../shared/schemas/sharing.ts'
import { request, sendJson } from './request.ts'

const pathOf = (id: string) => `/libraries/${pathSegment(id)}`

export const libraries = {
  list: () => request<Library[]>('/libraries'),
  overview: () => request<LibrariesOverview>('/libraries-overview'),
  create: (name: LibraryInput['name']) => sendJson<Library>('POST', '/libraries', { name }),
  update: async (id: string, patch: LibraryPatch) => sendJson<Library>('PATCH', pathOf(id), patch),
  /** Takes a team library off this computer. */
  remove: async (id: string) => sendJson('DELETE', pathOf(id)),
  moveBlock: async (id: string, libraryId: string, folderId: string | null) =>
    sendJson<MovedBlock>('POST', `/blocks/${pathSegment(id)}/move`, { libraryId, folderId }),
  movePrompt: async (
    id: string,
    libraryId: string,
    folderId: string | null,
    includeBlocks: boolean,
  ) =>
    sendJson<PromptMoveResult>('POST', `/prompts/${pathSegment(id)}/move`, {
      libraryId,
      folderId,
      includeBlocks,
    }),
}

export const recentlyDeleted = {
  list: () => request<RecentlyDeletedItem[]>('/recently-deleted'),
  restore: async (entityType: EntityType, id: string) =>
    sendJson<Block | Prompt>('POST', `/recently-deleted/${entityType}/${pathSegment(id)}/restore`),
  /** Removes the items for good. */
  purge: (items: { entityType: EntityType; id: string }[]) =>
    sendJson<PurgeResult>('POST', '/recently-deleted/purge', { items }),
}

export const profile = {
  get: () => request<Profile>('/profile'),
  update: (displayName: string) => sendJson<Profile>('PATCH', '/profile', { displayName }),
  updateDeviceName: (deviceName: string) => sendJson<Profile>('PATCH', '/profile', { deviceName }),
}

export const identity = { status: () => request<IdentityStatus>('/identity') }

export const authors = { get: () => request<AuthorDirectory>('/authors') }

export const raters = {
  get: async (entityType: EntityType, id: string) =>
    request<Raters>(`/raters/${entityType}/${pathSegment(id)}`),
}

export const notifications = {
  list: () => request<{ items: NotificationItem[] }>('/notifications'),
  dismiss: async (id: string) => sendJson('POST', `/notices/${pathSegment(id)}/dismiss`),
  whatsNewSeen: () => sendJson('POST', '/notices/whats-new/seen'),
}
