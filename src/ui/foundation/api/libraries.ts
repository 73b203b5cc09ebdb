import type { EntityType, LibraryRole } from '../../../shared/items.ts'
import type { KitInput, NewKitInput } from '../../../shared/schemas/kits.ts'
import type { LibraryInput, LibraryPatch } from '../../../shared/schemas/libraries.ts'
import type {
  ApproveOptions,
  LibraryJoinInput,
  LibraryRestoreInput,
} from '../../../shared/schemas/sharing.ts'
import { ask } from './ask.ts'

export const libraries = {
  list: () => ask('GET /libraries'),
  overview: () => ask('GET /libraries-overview'),
  create: (name: LibraryInput['name']) => ask('POST /libraries', {}, { name }),
  update: (id: string, patch: LibraryPatch) => ask('PATCH /libraries/:id', { id }, patch),
  /** Those that use its blocks. */
  ownPrompts: (id: string) => ask('GET /libraries/:id/own-prompts', { id }),
  unshared: (id: string) => ask('GET /libraries/:id/unshared', { id }),
  /** Takes a team library off this computer. */
  remove: (id: string) => ask('DELETE /libraries/:id', { id }),

  sync: (id: string) => ask('POST /libraries/:id/sync', { id }),
  /** Reads the shared folder from its beginning. */
  resync: (id: string) => ask('POST /libraries/:id/resync', { id }),
  /** Lists of who is in a library that contradict each other. */
  lists: (id: string) => ask('GET /libraries/:id/lists', { id }),
  chooseList: (id: string, list: string) =>
    ask('POST /libraries/:id/lists/:list/choose', { id, list }),
  copyUnshared: (id: string) => ask('POST /libraries/:id/copy-unshared', { id }),
  dismissIssue: (id: string, code: string, key: string) =>
    ask('POST /libraries/:id/issues/:code/:key/dismiss', { id, code, key }),
  /** With `createFolder`, the folder is made first. */
  connect: (
    id: string,
    location: string,
    options: { createFolder?: boolean; kit?: KitInput } = {},
  ) => ask('POST /libraries/:id/connect', { id }, { location, ...options }),
  /** The folder was moved: it is there now. */
  chooseFolderAgain: (id: string, location: string) =>
    ask('POST /libraries/:id/folder', { id }, { location }),
  putInNewFolder: (id: string, location: string) =>
    ask('POST /libraries/:id/new-folder', { id }, { location }),
  join: (input: LibraryJoinInput) => ask('POST /libraries/join', {}, input),
  restore: (input: LibraryRestoreInput) => ask('POST /libraries/restore', {}, input),
  deleteForEveryone: (id: string) => ask('POST /libraries/:id/delete-for-everyone', { id }),
  /** This computer leaves the person's others, and keeps its copy. */
  stopSyncing: (id: string) => ask('POST /libraries/:id/stop-syncing', { id }),

  members: (id: string) => ask('GET /libraries/:id/members', { id }),
  invite: (id: string) => ask('GET /libraries/:id/invite', { id }),
  request: (id: string, deviceId: string) =>
    ask('GET /libraries/:id/requests/:deviceId', { id, deviceId }),
  approve: (id: string, deviceId: string, options: ApproveOptions = {}) =>
    ask('POST /libraries/:id/requests/:deviceId/approve', { id, deviceId }, options),
  decline: (id: string, deviceId: string) =>
    ask('POST /libraries/:id/requests/:deviceId/decline', { id, deviceId }),
  /** That computer is this person's too. */
  vouch: (id: string, deviceId: string) =>
    ask('POST /libraries/:id/requests/:deviceId/vouch', { id, deviceId }),
  removeMember: (id: string, memberId: string) =>
    ask('POST /libraries/:id/members/:memberId/remove', { id, memberId }),
  setMemberRole: (id: string, memberId: string, role: LibraryRole) =>
    ask('PATCH /libraries/:id/members/:memberId', { id, memberId }, { role }),
  transferPrimary: (id: string, memberId: string) =>
    ask('POST /libraries/:id/members/:memberId/transfer', { id, memberId }),
  handApproving: (id: string, deviceId: string) =>
    ask('POST /libraries/:id/approving-pc', { id }, { deviceId }),
  takeApproving: (id: string, kit: KitInput) =>
    ask('POST /libraries/:id/approving-pc/kit', { id }, { kit }),
  /** The computers that are in on the word of this one, and those that may be a thief's if it was stolen. */
  vouchedBy: (id: string, deviceId: string) =>
    ask('GET /libraries/:id/devices/:deviceId/vouched', { id, deviceId }),
  /** `asCopy`: the computers exist twice, and their keys aren't lost. `known`: of those asked about, who stays. */
  revokeDevices: (
    id: string,
    deviceIds: string[],
    { asCopy = false, known = [] }: { asCopy?: boolean; known?: string[] } = {},
  ) =>
    ask(
      'POST /libraries/:id/devices/revoke',
      { id },
      { deviceIds, ...(asCopy && { asCopy }), ...(known.length > 0 && { known }) },
    ),
  takeLeftOut: (id: string, deviceId: string, named: string) =>
    ask('POST /libraries/:id/devices/:deviceId/take-left-out', { id, deviceId }, { named }),
  skipGap: (id: string, deviceId: string, through: number) =>
    ask('POST /libraries/:id/devices/:deviceId/skip-gap', { id, deviceId }, { through }),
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

export const identity = {
  status: () => ask('GET /identity'),
  /** The kit that waits to be saved, which is answered once; null when none does. */
  takePendingKit: () => ask('GET /identity/pending-kit').catch(() => null),
  confirmKit: () => ask('POST /identity/kit-confirmed'),
  /** Fails unless the kit opens and is this person's. */
  checkKit: (kit: KitInput) => ask('POST /identity/kit-check', {}, { kit }),
  newKit: (input: NewKitInput = {}) => ask('POST /identity/kit', {}, input),
  /** Gives this computer new keys in every library; the approving one needs the kit. */
  rejoin: (kit?: KitInput) => ask('POST /identity/rejoin', {}, { kit }),
}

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
