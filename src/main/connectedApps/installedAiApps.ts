/** Which of the AI apps that can be added with one click are on this computer. */

import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { posix, win32 } from 'node:path'
import { promisify } from 'node:util'
import type { McpClientId, McpClientsOverview } from '../../shared/schemas/connectedApps.ts'

type InstallStatus = McpClientsOverview['clients'][McpClientId]['status']

/** What is asked of the system. A look that fails counts as "not there". */
export type Probes = {
  platform: NodeJS.Platform
  home: string
  env: NodeJS.ProcessEnv
  fileExists: (path: string) => boolean
  /**
   * Asynchronous because the system's answer comes from running a separate program, unlike the
   * file check.
   */
  regKeyExists: (key: string) => Promise<boolean>
  regDisplayNames: (root: 'HKCU' | 'HKLM') => Promise<string[]>
}

/**
 * Platform and home are fixed when the module loads, while `env` is the live object, so a variable
 * set later is still seen.
 */
const SYSTEM_PROBES: Probes = {
  platform: process.platform,
  home: homedir(),
  env: process.env,
  fileExists: existsSync,
  regKeyExists,
  regDisplayNames,
}

/** The install states to report instead of looking; also heeded once installed. */
const TEST_INSTALLED_CLIENTS_ENV = 'BRINDLEWICK_TEST_INSTALLED_CLIENTS'

/**
 * The order matters: `detectClients` takes the results apart by position, Claude Desktop first and
 * Cursor second.
 */
const MCP_CLIENTS: readonly McpClientId[] = ['claude-desktop', 'cursor']

export async function detectClients(
  probes: Probes = SYSTEM_PROBES,
): Promise<McpClientsOverview['clients']> {
  const pretended = probes.env[TEST_INSTALLED_CLIENTS_ENV]
  // A variable that is set but empty also ends here, and reports both apps as not installed
  // without looking.
  if (pretended !== undefined) return parseTestInstalledClients(pretended)
  const [claude, cursor] = await Promise.all(MCP_CLIENTS.map((id) => detectClient(id, probes)))
  return { 'claude-desktop': { status: claude }, cursor: { status: cursor } }
}

async function detectClient(id: McpClientId, probes: Probes): Promise<InstallStatus> {
  if (probes.platform === 'win32') {
    return id === 'cursor' ? detectCursorOnWindows(probes) : detectClaudeOnWindows(probes)
  }
  if (probes.platform !== 'darwin') return 'not-installed'
  const app = id === 'cursor' ? 'Cursor.app' : 'Claude.app'
  // An app can be installed for everyone or for one person, so both folders are tried. The POSIX
  // join keeps the slashes the same on whatever system this runs.
  const folders = ['/Applications', posix.join(probes.home, 'Applications')]
  const installed = folders.some((folder) => probes.fileExists(posix.join(folder, app)))
  return installed ? 'installed' : 'not-installed'
}

/**
 * The checks stop at the first hit, so the recursive registry listing runs only when the key and
 * the file are both missing. The listed name must match as a whole: "CLAUDE " counts once trimmed,
 * "Claude Monet Wallpapers" doesn't.
 */
async function detectClaudeOnWindows(probes: Probes): Promise<InstallStatus> {
  const installed =
    (await probes.regKeyExists('HKEY_CLASSES_ROOT\\claude')) ||
    probes.fileExists(win32.join(localAppData(probes), 'AnthropicClaude', 'claude.exe')) ||
    (await isListed(probes, /^claude$/i))
  return installed ? 'installed' : 'not-installed'
}

/** Cursor takes the server by a link, and registers for such links when it first runs. */
async function detectCursorOnWindows(probes: Probes): Promise<InstallStatus> {
  // Only this key gives "installed". Cursor's program file without it means that the link would
  // not be answered yet.
  if (await probes.regKeyExists('HKEY_CLASSES_ROOT\\cursor')) return 'installed'
  // The word boundary accepts "Cursor Setup" and "Cursor (User)" but not "Cursors".
  const present =
    probes.fileExists(win32.join(localAppData(probes), 'Programs', 'cursor', 'Cursor.exe')) ||
    (await isListed(probes, /^cursor\b/i))
  return present ? 'needs-first-launch' : 'not-installed'
}

function localAppData({ env, home }: Probes): string {
  return env.LOCALAPPDATA ?? win32.join(home, 'AppData', 'Local')
}

/**
 * Programs installed for one person are listed under HKCU and those for the whole computer under
 * HKLM, so both lists are joined before matching.
 */
async function isListed(probes: Probes, name: RegExp): Promise<boolean> {
  const names = [
    ...(await probes.regDisplayNames('HKCU')),
    ...(await probes.regDisplayNames('HKLM')),
  ]
  return names.some((listed) => name.test(listed.trim()))
}

/**
 * Takes pairs split by commas. "cursor:needs-first-launch, other:installed" sets Cursor, skips the
 * unknown name and leaves Claude Desktop as not installed. A known name without a state counts as
 * installed.
 */
function parseTestInstalledClients(value: string): McpClientsOverview['clients'] {
  const clients: McpClientsOverview['clients'] = {
    'claude-desktop': { status: 'not-installed' },
    cursor: { status: 'not-installed' },
  }
  for (const piece of value.split(',')) {
    const [name, state] = piece.trim().split(':')
    const id = MCP_CLIENTS.find((known) => known === name)
    if (!id) continue
    clients[id].status = state === 'needs-first-launch' ? state : 'installed'
  }
  return clients
}

/**
 * `reg query` ends with an error code for a key that doesn't exist, which arrives here as null.
 * Empty output would still count as found.
 */
export async function regKeyExists(key: string): Promise<boolean> {
  return (await queryRegistry(key)) !== null
}

/** The names of the installed programs, as Windows lists them. */
async function regDisplayNames(root: 'HKCU' | 'HKLM'): Promise<string[]> {
  // `/s` goes through the subkeys, one for each program, and `/v` keeps only the display names. A
  // failed query becomes empty text and so an empty list.
  const list = `${root}\\Software\\Microsoft\\Windows\\CurrentVersion\\Uninstall`
  return parseDisplayNames((await queryRegistry(list, '/s', '/v', 'DisplayName')) ?? '')
}

export function parseDisplayNames(output: string): string[] {
  // Only indented rows with a name, a type and a value match, which leaves out key lines and the
  // closing count. The dot stops before a carriage return, and `trim` removes spaces left at the
  // end.
  const rows = output.matchAll(/^[ \t]+DisplayName[ \t]+REG_\w+[ \t]+(.*)$/gm)
  return [...rows].map(([, name]) => name.trim())
}

/**
 * Null stands for every failure alike: a missing key, no `reg` program on this system, or output
 * beyond the 8 MiB limit.
 */
async function queryRegistry(...args: string[]): Promise<string | null> {
  try {
    const options = { windowsHide: true, maxBuffer: 8 * 1024 * 1024 }
    return (await promisify(execFile)('reg', ['query', ...args], options)).stdout
  } catch {
    return null
  }
}
