import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { currentOpener, TEST_OPEN_LOG_ENV } from '../../platform/opener.ts'
import { setDataFolder } from '../dataFolder.ts'
import { standardDataFolder } from '../userData.ts'
import { addToClaudeDesktop } from './connectedApps.ts'
import { detectClients, type Probes, parseDisplayNames } from './installedAiApps.ts'
import {
  buildClaudeCodeCommand,
  buildCursorInstallLink,
  buildServerEntry,
} from './mcpServerEntry.ts'

test('the server entry names port and data folder only where they differ', () => {
  setDataFolder(standardDataFolder())
  // Port 31820 in the standard folder leaves only the script switch, so both optional variables
  // are missing rather than empty.
  assert.deepEqual(buildServerEntry(31820).env, { BRINDLEWICK_RUN_SCRIPT: '1' })
  // Also where the application still works under its former name.
  setDataFolder('/data folder/marrow-gate')
  const entry = buildServerEntry(31821)
  const { command, args } = entry
  // The folder has a space, so its value is quoted, while 31821 stays bare. The program and script
  // paths are quoted whatever they hold.
  assert.equal(
    buildClaudeCodeCommand(entry),
    `claude mcp add -e BRINDLEWICK_RUN_SCRIPT=1 -e BRINDLEWICK_API_PORT=31821 -e BRINDLEWICK_USER_DATA_DIR="/data folder/marrow-gate" --scope user brindlewick "${command}" "${args[0]}"`,
  )
  // Reading the query undoes the percent-encoding before the base64 is decoded. The key order
  // counts too, because the JSON is compared as text.
  const link = new URL(buildCursorInstallLink(entry))
  const config = Buffer.from(link.searchParams.get('config') ?? '', 'base64').toString()
  assert.equal(config, JSON.stringify({ command, args, env: entry.env }))
})

const LOCAL = 'C:\\Users\\me\\AppData\\Local'

// The expected text gives Claude Desktop first, then Cursor, with a dash for not installed. The
// Linux row supplies a Mac path that exists, which shows that the platform is decided before any
// file is looked at.
for (const [what, found, expected] of [
  ['nothing on Linux', { platform: 'linux', files: ['/Applications/Cursor.app'] }, '-,-'],
  ['a Mac', { platform: 'darwin', files: ['/home/Applications/Claude.app'] }, 'installed,-'],
  ['registered on Windows', { keys: ['claude', 'cursor'] }, 'installed,installed'],
  [
    'files on Windows',
    { files: [`${LOCAL}\\AnthropicClaude\\claude.exe`, `${LOCAL}\\Programs\\cursor\\Cursor.exe`] },
    'installed,needs-first-launch',
  ],
  ['listed on Windows', { names: ['CLAUDE ', 'Cursor Setup'] }, 'installed,needs-first-launch'],
  ['others on Windows', { names: ['Claude Monet Wallpapers', 'Cursors'] }, '-,-'],
  [
    'a test’s word',
    { pretended: 'cursor:needs-first-launch, other:installed' },
    '-,needs-first-launch',
  ],
  ['a test’s empty word', { pretended: '', keys: ['claude'] }, '-,-'],
] as const) {
  test(`which AI apps are installed: ${what}`, async () => {
    const { platform, files, keys, names, pretended }: Found = { ...NOTHING, ...found }
    const clients = await detectClients({
      platform,
      home: '/home',
      env: { LOCALAPPDATA: LOCAL, BRINDLEWICK_TEST_INSTALLED_CLIENTS: pretended },
      fileExists: (path) => files.includes(path),
      // The rows name keys without their root, so the root is cut off before comparing.
      regKeyExists: async (key) => keys.includes(key.replace('HKEY_CLASSES_ROOT\\', '')),
      // Names are given for HKLM alone, so a match shows that the search goes on after an empty
      // HKCU list.
      regDisplayNames: async (root) => (root === 'HKLM' ? [...names] : []),
    })
    const states = [clients['claude-desktop'].status, clients.cursor.status]
    assert.equal(states.join().replaceAll('not-installed', '-'), expected)
  })
}

type Found = {
  platform: Probes['platform']
  files: readonly string[]
  keys: readonly string[]
  names: readonly string[]
  pretended: string | undefined
}
/**
 * Rows that name no platform run as Windows. An undefined word means the variable isn't set, which
 * differs from the empty word in the last row.
 */
const NOTHING: Found = { platform: 'win32', files: [], keys: [], names: [], pretended: undefined }

test('the names of installed programs, from the registry’s rows', () => {
  // The row ends in a space and a carriage return, and neither may end up in the name. The key
  // line and the closing count must yield nothing.
  const output = `\r\nHKEY_LOCAL_MACHINE\\…\\{1}\r\n    DisplayName    REG_SZ    Cursor (User) \r\n\r\nEnd of search: 1 match(es) found.\r\n`
  assert.deepEqual(parseDisplayNames(output), ['Cursor (User)'])
})

test('the bundle is opened from the Downloads folder, or shown there', async (t) => {
  const folder = temporaryFolder(t)
  const bundle = join(folder, 'bundle')
  const log = join(folder, 'opened')
  // Neither of these two folders exists yet, so the copy works only if the whole path is made
  // first.
  const downloads = join(folder, 'new', 'Downloads')
  const path = join(downloads, 'Brindlewick.mcpb')
  const opener = currentOpener({ [TEST_OPEN_LOG_ENV]: log })
  const add = (canOpenBundles: boolean) =>
    addToClaudeDesktop({ bundle, downloads, canOpenBundles, opener })

  // Runs before the bundle is written, so the missing file is what rejects it.
  await assert.rejects(add(true), /extension is missing from this installation/)
  writeFileSync(bundle, 'first')
  assert.deepEqual(await add(true), { method: 'opened', path })
  // The different content proves that a second copy replaces the first one under the same name.
  writeFileSync(bundle, 'second')
  assert.deepEqual(await add(false), { method: 'shown', path })
  assert.equal(readFileSync(path, 'utf8'), 'second')
  // Two entries in all: the failed first try opened nothing, and the last call went straight to
  // showing the folder.
  assert.deepEqual(
    readFileSync(log, 'utf8')
      .trimEnd()
      .split('\n')
      .map((line) => JSON.parse(line)),
    [
      { action: 'openPath', target: path },
      { action: 'showItemInFolder', target: path },
    ],
  )
})

function temporaryFolder(t: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-apps-'))
  t.after(() => rmSync(folder, { recursive: true }))
  return folder
}
