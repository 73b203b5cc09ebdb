import type { EntityType } from '../../../shared/items.ts'
import type { LibraryInput, LibraryPatch } from '../../../shared/schemas/libraries.ts'
import { ask } from './ask.ts'

export const libraries = {
  list: () => ask('GET /libraries'),
  overview: () => ask('GET /libraries-overview'),
  create: (name: LibraryInput['name']) => ask('POST /libraries', {}, { name }),
  update: (id: string, patch: LibraryPatch) => ask('PATCH /libraries/:id', { id }, patch),
  /** Takes a team library off this computer. */
  remove: (id: string) => ask('DELETE /libraries/:id', { id }),
  moveBlock: (id: string, libraryId: string, folderId: string | null) =>
    ask('POST /blocks/:id/move', { id }, { libraryId, folderId }),
  movePrompt: (id: string, libraryId: string, folderId: string | null, includeBlocks: boolean) =>
    ask('POST /prompts/:id/move', { id }, { libraryId, folderId, includeBlocks }),
}

export const recentlyDeleted = {
  list: () => ask('GET /recently-deleted'),
  restore: (entityType: EntityType, id: string) =>
    ask('POST /recently-deleted/:entityType/:id/restore', { entityType, id }),
  /** Removes the items for good. */
  purge: (items: { entityType: EntityType; id: string }[]) =>
    ask('POST /recently-deleted/purge', {}, { items }),
}

export const profile = {
  get: () => ask('GET /profile'),
  update: (displayName: string) => ask('PATCH /profile', {}, { displayName }),
  updateDeviceName: (deviceName: string) => ask('PATCH /profile', {}, { deviceName }),
}

export const identity = { status: () => ask('GET /identity') }

export const authors = { get: () => ask('GET /authors') }

export const raters = {
  get: (entityType: EntityType, id: string) =>
    ask('GET /raters/:entityType/:id', { entityType, id }),
}

export const notifications = {
  list: () => ask('GET /notifications'),
  dismiss: (notice: string) => ask('POST /notices/:notice/dismiss', { notice }),
  whatsNewSeen: () => ask('POST /notices/whats-new/seen'),
}
