/**
 * How an AI app starts the program that gives it the library's tools: the server entry,
 * and the forms in which the AI apps take it.
 */

import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { API_PORT_ENV, DEFAULT_API_PORT } from '../../shared/apiAddress.ts'
import { USER_DATA_DIR_ENV } from '../../shared/userDataPaths.ts'
import { dataFolder } from '../dataFolder.ts'
import { standardDataFolder } from '../userData.ts'

/** Members and variables stand in the order in which the AI apps show them. */
type McpServerEntry = { command: string; args: string[]; env: Record<string, string> }

const MCP_SERVER_NAME = 'brindlewick'
const ENTRY_SCRIPT = 'server.js'
/** Makes an installed application run the given script instead of opening itself. */
const SCRIPT_MODE_ENV = 'BRINDLEWICK_RUN_SCRIPT'

/** The folder of the server program and of its bundle for Claude Desktop. */
export function bundledMcpDir(): string {
  return fileURLToPath(new URL('../../../mcp', import.meta.url))
}

export function buildServerEntry(port: number): McpServerEntry {
  const folder = dataFolder()
  return {
    command: process.execPath,
    args: [join(bundledMcpDir(), ENTRY_SCRIPT)],
    env: {
      [SCRIPT_MODE_ENV]: '1',
      ...(port !== DEFAULT_API_PORT && { [API_PORT_ENV]: String(port) }),
      ...(folder !== standardDataFolder() && { [USER_DATA_DIR_ENV]: folder }),
    },
  }
}

/** The command line with which Claude Code adds the server. */
export function buildClaudeCodeCommand({ command, args, env }: McpServerEntry): string {
  const variables = Object.entries(env).map(
    ([name, value]) => `-e ${name}=${/^[\w.-]+$/.test(value) ? value : `"${value}"`}`,
  )
  const program = [command, ...args].map((part) => `"${part}"`)
  return ['claude mcp add', ...variables, '--scope user', MCP_SERVER_NAME, ...program].join(' ')
}

/** The link with which Cursor offers to add the server. */
export function buildCursorInstallLink(entry: McpServerEntry): string {
  const config = Buffer.from(JSON.stringify(entry)).toString('base64')
  return `cursor://anysphere.cursor-deeplink/mcp/install?name=${encodeURIComponent(MCP_SERVER_NAME)}&config=${encodeURIComponent(config)}`
}
