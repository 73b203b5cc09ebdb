import { z } from 'zod'

export type McpClientId = 'claude-desktop' | 'cursor'

export type McpClientsOverview = {
  clients: Record<McpClientId, { status: 'installed' | 'not-installed' | 'needs-first-launch' }>
  claudeCodeCommand: string
}

/** Null path: the AI app was opened by a link, without a file. */
export type AddedMcpClient = { method: 'opened' | 'shown'; path: string | null }

export const McpClientIdSchema = z.enum(['claude-desktop', 'cursor'])
