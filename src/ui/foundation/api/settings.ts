import type {
  AddedMcpClient,
  McpClientId,
  McpClientsOverview,
} from '../../../shared/schemas/connectedApps.ts'
import { pathSegment } from '../../../shared/schemas/ids.ts'
import type { AppConfigPatch, AppSettingsPatch } from '../../../shared/schemas/settings.ts'
import type { AppConfig, AppSettings } from '../../../shared/settings/defaults.ts'
import { request, sendJson } from './request.ts'

export const settings = {
  get: () => request<AppSettings>('/settings'),
  update: (patch: AppSettingsPatch) => sendJson<AppSettings>('PATCH', '/settings', patch),
}

/** The block types and prompt categories to choose from. */
export const config = {
  get: () => request<AppConfig>('/config'),
  update: (patch: AppConfigPatch) => sendJson<AppConfig>('PATCH', '/config', patch),
}

/** Where a password is set, only somebody who knows it changes it or turns the lock off. */
export const appLock = {
  enable: (password: string, currentPassword?: string) =>
    sendJson<AppSettings>('POST', '/app-lock/enable', { password, currentPassword }),
  verify: (password: string) =>
    sendJson<{ valid: boolean }>('POST', '/app-lock/verify', { password }),
  change: (newPassword: string, currentPassword: string) =>
    sendJson<AppSettings>('POST', '/app-lock/change', { newPassword, currentPassword }),
  disable: (password: string) => sendJson<AppSettings>('POST', '/app-lock/disable', { password }),
}

type Token = { token: string }

function tokenOperations(path: string) {
  return {
    get: () => request<Token>(path),
    /** Who holds the old token is shut out. */
    regenerate: () => sendJson<Token>('POST', `${path}/regenerate`),
  }
}

/** The token of outside AI agents. */
export const apiToken = tokenOperations('/api-token')
export const extensionToken = tokenOperations('/extension-token')

export const mcpClients = {
  get: () => request<McpClientsOverview>('/mcp/clients'),
  add: async (client: McpClientId) =>
    sendJson<AddedMcpClient>('POST', `/mcp/clients/${pathSegment(client)}/add`),
}
