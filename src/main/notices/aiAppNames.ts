/** Who an outside AI app is, told from the name that it gives of itself. */

import { cutText } from '../../shared/cutText.ts'

const MAX_KEY_LENGTH = 60

/** The key of an app that gave no name, or none with a usable character. */
export const UNKNOWN_AI_APP = 'unknown'

export function aiAppKey(client: string): string {
  const key = client.toLowerCase().replace(/[^a-z0-9._ -]/g, '')
  return cutText(key.trim(), MAX_KEY_LENGTH) || UNKNOWN_AI_APP
}

const FRIENDLY_NAMES: [pattern: RegExp, name: string][] = [
  [/^claude-ai$|claude.?desktop|^local-agent-mode/is, 'Claude Desktop'],
  [/claude.?code/is, 'Claude Code'],
  [/cursor/i, 'Cursor'],
  [/windsurf/i, 'Windsurf'],
  [/visual.?studio.?code|^vscode/is, 'VS Code'],
]

/** The name under which the person knows the app, where it is one of those we know. */
export function aiAppName(client: string | null): string | null {
  return FRIENDLY_NAMES.find(([pattern]) => pattern.test(client ?? ''))?.[1] ?? null
}

export function isClaudeDesktop(client: string | null): boolean {
  return aiAppName(client) === 'Claude Desktop'
}
