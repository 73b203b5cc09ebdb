import { mcpToolsFor } from './tools/outsideTools.ts'

/** The headers by which an outside agent's server names the agent and its list of tools. */
export const MCP_CLIENT_HEADER = 'X-Brindlewick-Mcp-Client'
export const MCP_TOOLS_HEADER = 'X-Brindlewick-Mcp-Tools'

let fingerprint: string | null = null

/** Tells whether an agent's server offers the same tools as this application. */
export function mcpToolsFingerprint(): string {
  const names = () => mcpToolsFor('full').map(({ name }) => name)
  fingerprint ??= fnv1a(names().sort().join(','))
  return fingerprint
}

/** A 32-bit FNV-1a hash as 8 hexadecimal digits. */
export function fnv1a(text: string): string {
  let hash = 0x811c9dc5
  for (let index = 0; index < text.length; index += 1) {
    hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193) >>> 0
  }
  return hash.toString(16).padStart(8, '0')
}
