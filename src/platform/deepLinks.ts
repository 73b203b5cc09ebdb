/** Tells the system which program opens addresses of our scheme. Only Linux has been tried. */

import { execFile } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'

const run = promisify(execFile)

/** The command is a program and its first arguments; the system adds the address that was opened. */
export async function registerScheme(
  scheme: string,
  command: readonly string[],
  env: NodeJS.ProcessEnv = process.env,
): Promise<void> {
  // macOS knows schemes only from the application bundle of an installed build.
  if (process.platform === 'darwin') return
  if (process.platform === 'win32') return registerOnWindows(scheme, command)

  const folder = join(env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'applications')
  const name = `${scheme}-links.desktop`
  const path = join(folder, name)
  const entry = desktopEntry(scheme, command)
  if (readIfThere(path) === entry) return
  mkdirSync(folder, { recursive: true })
  // With one more line until the system has taken it: else the next start tries again.
  writeFileSync(path, `${entry}\n`)
  await run('xdg-mime', ['default', name, `x-scheme-handler/${scheme}`], { env })
  writeFileSync(path, entry)
}

export function desktopEntry(scheme: string, command: readonly string[]): string {
  return [
    '[Desktop Entry]',
    'Type=Application',
    'Name=Brindlewick',
    `Exec=${command.map(quoteForDesktopEntry).join(' ')} %u`,
    `MimeType=x-scheme-handler/${scheme};`,
    'NoDisplay=true',
    '',
  ].join('\n')
}

/** Escaped twice: once as a quoted argument, then as a value of the file. */
function quoteForDesktopEntry(argument: string) {
  const quoted = argument.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')
  return `"${quoted.replaceAll('\\', '\\\\')}"`
}

async function registerOnWindows(scheme: string, command: readonly string[]) {
  const key = `HKCU\\Software\\Classes\\${scheme}`
  const opens = [...command, '%1'].map((argument) => `"${argument}"`).join(' ')
  await run('reg', ['add', key, '/ve', '/d', 'URL:Brindlewick', '/f'])
  await run('reg', ['add', key, '/v', 'URL Protocol', '/d', '', '/f'])
  await run('reg', ['add', `${key}\\shell\\open\\command`, '/ve', '/d', opens, '/f'])
}

function readIfThere(path: string): string | null {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return null
  }
}
