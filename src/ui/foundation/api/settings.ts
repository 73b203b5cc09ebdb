import type { McpClientId } from '../../../shared/schemas/connectedApps.ts'
import type { KitInput } from '../../../shared/schemas/kits.ts'
import type { AppConfigPatch, AppSettingsPatch } from '../../../shared/schemas/settings.ts'
import { ask } from './ask.ts'

export const settings = {
  get: () => ask('GET /settings'),
  update: (patch: AppSettingsPatch) => ask('PATCH /settings', {}, patch),
}

/** The block types and prompt categories to choose from. */
export const config = {
  get: () => ask('GET /config'),
  update: (patch: AppConfigPatch) => ask('PATCH /config', {}, patch),
}

/** Where a password is set, only somebody who knows it changes it or turns the lock off. */
export const appLock = {
  enable: (password: string, currentPassword?: string) =>
    ask('POST /app-lock/enable', {}, { password, currentPassword }),
  verify: (password: string) => ask('POST /app-lock/verify', {}, { password }),
  change: (newPassword: string, currentPassword: string) =>
    ask('POST /app-lock/change', {}, { newPassword, currentPassword }),
  disable: (password: string) => ask('POST /app-lock/disable', {}, { password }),
  /** The kit to save before the lock goes on; null where the person has one. */
  kit: async () => (await ask('POST /app-lock/kit')).kit,
  resetWithKit: (kit: KitInput, newPassword: string) =>
    ask('POST /app-lock/reset-with-kit', {}, { kit, newPassword }),
}

/** The token of outside AI agents. */
export const apiToken = {
  get: () => ask('GET /api-token'),
  /** Who holds the old token is shut out. */
  regenerate: () => ask('POST /api-token/regenerate'),
}

export const extensionToken = {
  get: () => ask('GET /extension-token'),
  regenerate: () => ask('POST /extension-token/regenerate'),
}

export const mcpClients = {
  get: () => ask('GET /mcp/clients'),
  add: (client: McpClientId) => ask('POST /mcp/clients/:client/add', { client }),
}
