/*
 * Builds diagnostics files from a real test library and checks what they tell and what they leave
 * out. Most tests spread the shared sources, replace a few with fixed or failing ones, and read
 * the result through `reportOf`, which cuts the report into sections by title. The page test goes
 * through the bridge instead, with a fixed save path and an opener that writes to a log. Its steps
 * depend on one another, because the path of the last saved file is kept between calls.
 */
import assert from 'node:assert/strict'
import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { homedir, hostname, userInfo } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import {
  DIAGNOSTICS_EMAIL_CHANNEL,
  DIAGNOSTICS_SAVE_CHANNEL,
  DIAGNOSTICS_SHOW_CHANNEL,
} from '../../bridge/channels.ts'
import { BridgeHost } from '../../platform/window/bridgeHost.ts'
import type { LocalModelStatus } from '../../shared/ai/localModel.ts'
import { readZip } from '../../shared/skills/readZip.ts'
import { setAiBaseUrl, setAiKey } from '../ai/providers/keys.ts'
import {
  getExtensionApiToken,
  getExternalApiToken,
  getRendererApiToken,
  initApiToken,
} from '../api/tokens.ts'
import { createBlock } from '../library/blocks/blocks.ts'
import { libraryLogLabel } from '../log/log.ts'
import { getDb } from '../storage/database.ts'
import { updateProfile } from '../storage/identity.ts'
import { createLibrary } from '../storage/libraries.ts'
import { openTestFolder, openTestLibrary } from '../storage/testLibrary.ts'
import { buildDiagnosticsFiles, installDiagnostics } from './diagnosticsFile.ts'
import { diagnosticsFileName } from './report.ts'
import { formatDuration, formatSize } from './reportSections.ts'
import { appDiagnosticsSources } from './sources.ts'
import { apiStateText } from './startupRecord.ts'

/**
 * Shared by all tests here. Each source is a function, so it reads the library that is open when
 * the report is made, not when this line runs.
 */
const sources = appDiagnosticsSources({
  updates: () => ({ channel: 'latest', status: 'off', lastCheck: null }),
  browserVersion: () => undefined,
})

/**
 * Cuts the report at its headings, so that "== Sync ==" followed by "Sync: off" becomes the entry
 * "Sync" with that text. The first file is the report and the rest are logs.
 */
async function reportOf(given: typeof sources) {
  const { files } = await buildDiagnosticsFiles(given)
  const [head, ...sections] = files[0].text.split('\n\n== ')
  const found = new Map(
    sections.map((section) => section.trimEnd().split(' ==\n') as [string, string]),
  )
  return { head, sections: found, files }
}

test('the report counts what libraries hold and tells no names', async (t) => {
  openTestLibrary(t)
  const team = createLibrary({ name: 'Marketing' })
  createBlock({ name: 'Secret plan', content: 'x', type: 'Context' }, team.id)
  // A line with the library's log label has to come through unchanged, while the name in the line
  // before it is taken out.
  const line = `Export, ${libraryLogLabel('local')}`
  const { head, sections, files } = await reportOf({
    ...sources,
    now: () => new Date('2031-03-04T08:05:00Z'),
    logs: () => [{ name: 'brindlewick.log', text: `one Marketing\n${line}\n` }],
  })

  // The first time is local, so its day may be the 3rd, 4th or 5th depending on the time zone. The
  // time in brackets is UTC and must match exactly.
  assert.match(
    head,
    /^Brindlewick diagnostics\nMade: 2031-03-0[345] \d\d:\d\d \(2031-03-04T08:05:00.000Z\)$/,
  )
  // Libraries go by number and kind, never by name. An empty one says "nothing", while one with a
  // single block spells out its zeros too.
  assert.equal(
    sections.get('Libraries'),
    `Libraries: 2 (1 personal, 1 team)
Library 1: personal, owner, on this computer only, AI apps: full
Library 1 holds: nothing
Library 2: team, owner, on this computer only, AI apps: read-only
Library 2 holds: 1 blocks (0 archived, 0 in Recently deleted, 0 embedded in prompts); 0 prompts (0 archived, 0 in Recently deleted; 0 built from blocks, 0 Markdown documents, 0 Skills); 0 variables; 0 folders; 0 notes; 0 expected outputs; 0 chats`,
  )
  assert.match(
    sections.get('Activity log (the log files in this zip)') ?? '',
    /^Files: brindlewick.log \(39 bytes\)\nLines: 2\n/,
  )
  assert.equal(files[1].text, `one [name removed]\n${line}\n`)
  // The block's name must not show either: it is counted, not quoted.
  assert.doesNotMatch(files[0].text, /Marketing|Secret/)
})

test('the report tells how each library syncs and whether backups work', async (t) => {
  openTestLibrary(t)
  const { id } = createLibrary({ name: 'Marketing' })
  // Written straight into the table, so the library has a location without a real folder being set
  // up for it.
  getDb().prepare("UPDATE libraries SET location = '/x' WHERE id = ?").run(id)
  const { sections } = await reportOf({
    ...sources,
    // The issue carries a key and a message naming someone. The expected line keeps only its code
    // and date.
    sync: () => ({
      ...{ libraryId: id, state: 'attention', member: true, primary: false, approving: false },
      ...{ approvingPc: null, waitingForApproval: false, approvalCode: null, pc: 'Desk' },
      headVersion: 3,
      issues: [{ code: 'gap', key: 'k', message: 'of Ana', detail: null, since: '2031-01-01' }],
    }),
    // A failing device list costs only its own part of the line, which then reads "unknown PCs".
    syncDevices: () => {
      throw new Error('no list')
    },
    // The home folder stands both in the chosen folder and in the error text, so the check at the
    // end covers both ways it could get into the section.
    backup: () => ({
      ...{ folder: homedir(), frequency: 'daily', keep: 30, lastBackupAt: null, missing: 0 },
      ...{ lastError: `Nothing fits ${homedir()}.`, running: false, identityExists: true },
      deviceName: 'Desk',
    }),
  })
  // The pattern is tied to the end of the section, so nothing may follow the date of the issue.
  assert.match(
    sections.get('Sync') ?? '',
    /\nLibrary 2: attention; member yes; primary owner no; waiting for approval no; unknown PCs; record version 3; gap since 2031-01-01$/,
  )
  const security = sections.get('Security and backups') ?? ''
  assert.match(security, /\nBackups: daily, folder chosen yes, keep 30\nLast backup: none\n/)
  assert.ok(!security.includes(homedir()))
})

test('the report tells which providers are set up, and no key or server', async (t) => {
  openTestLibrary(t)
  // Made before any key is set, to show what an untouched setup reports.
  const none = await reportOf(sources)
  assert.equal(
    none.sections.get('AI'),
    'Default provider: openai\nSet up: none\nLocal model: not installed',
  )

  // Looks like no provider's key, so a pattern for known key forms can't be what removes it; its
  // value has to be known.
  const key = 'a-key-of-no-known-form'
  setAiKey('openai', key)
  setAiBaseUrl('http://models.acme.example:8080/v1')
  const logs = () => [{ name: 'a.log', text: `${key} at models.acme.example` }]
  const local: LocalModelStatus = {
    installed: true,
    running: true,
    modelVersion: 3,
    modelName: 'small',
    modelRuntime: 'processor',
    lastError: `It failed at ${homedir()}/x`,
    modelNames: {},
    download: { state: 'failed', bytes: 0, total: 0, bytesPerSecond: 0 },
  }
  // Asks the shared source again at report time, so the key and address set above are included,
  // and replaces only the local model.
  const ai = () => ({ ...sources.ai(), local })
  const { sections, files } = await reportOf({ ...sources, ai, logs })
  assert.equal(
    sections.get('AI'),
    `Default provider: openai
Set up: openai (gpt-5.4-mini); openai-compatible (no model chosen, server on another computer)
Local model: installed (small, version 3, processor build), running
Local model download: failed
Local model last problem: It failed at ~/x`,
  )
  // The key and the server's host leave different marks, which shows that each was recognised for
  // what it is.
  assert.equal(files[1].text, '[removed] at [name removed]')
})

test('no text that comes into the file tells who the person is, or any key', async (t) => {
  openTestLibrary(t)
  initApiToken()
  const [key, displayName, deviceName] = ['a-key-of-no-known-form', 'Ada Lovelace', 'Ada’s desk']
  setAiKey('openai', key)
  updateProfile({ displayName, deviceName })
  const { id } = createLibrary({ name: 'Marketing' })
  getDb().prepare("UPDATE libraries SET location = '/x' WHERE id = ?").run(id)
  // Names of one or two letters are in too many words to be taken out.
  const ofComputer = [userInfo().username, hostname()].filter(({ length }) => length > 2)
  // The angle brackets tie each secret to the places where this test puts it. A user name that is
  // an ordinary word could stand elsewhere in the report and would otherwise fail the final check.
  const secrets = [
    ...[key, displayName, deviceName, 'Marketing', homedir(), ...ofComputer],
    ...[getExternalApiToken(), getExtensionApiToken(), getRendererApiToken()],
  ].map((secret) => `<${secret}>`)
  const told = `Told: ${secrets.join(' ')}`
  // Throws the same text, so the error messages that end up in a section are tested along with the
  // ordinary values.
  const fail = () => {
    throw new Error(told)
  }
  const { providers, ...ai } = sources.ai()
  const { files } = await reportOf({
    ...sources,
    startup: () => ({ port: 1, state: { kind: 'startup-error' }, problem: told }),
    system: () => ({ ...sources.system(), name: told }),
    ...{ counts: fail, sync: fail },
    ai: () => ({
      ...{ ...ai, providers: { ...providers, openai: { ...providers.openai, models: [told] } } },
      local: { ...ai.local, installed: true, modelName: told, lastError: told },
    }),
    backup: () => ({ ...sources.backup(), lastError: told }),
    logs: () => [{ name: 'a.log', text: told }],
  })
  const text = files.map((file) => file.text).join('\n')
  // Nine is one for each place filled above: start-up problem, system name, counts, sync, model
  // list, local model name, local model problem, backup problem and log. Without this count, a
  // section that dropped the text would pass without its redaction being tested.
  assert.equal(text.match(/Told:/g)?.length, 9, text)
  assert.deepEqual(
    secrets.filter((secret) => text.includes(secret)),
    [],
  )
})

test('one section that fails leaves the others as they are', async (t) => {
  openTestLibrary(t)
  // Takes away a table that the library counts need, so exactly that section fails, with the
  // database's own message as its text.
  getDb().exec('DROP TABLE chat_conversations')
  const { sections } = await reportOf(sources)
  assert.equal(sections.get('Libraries'), 'Not available: no such table: chat_conversations')
  assert.equal(sections.get('Sync')?.split('\n')[0], 'Sync: off')
})

test('the report works without a library', async (t) => {
  // Opens a data folder but no library, the state in which the sections listed below have nothing
  // to read.
  openTestFolder(t)
  const { sections } = await reportOf(sources)
  const closed = "Not available: The library isn't open, so this part can't be read."
  for (const title of [
    'Libraries',
    'Sync',
    'AI',
    'Security and backups',
    'Features and settings',
  ]) {
    assert.equal(sections.get(title), closed)
  }
  // Facts that don't come from the library are still told. Free space differs by computer, so only
  // its first digit is checked.
  assert.match(
    sections.get('Data folder') ?? '',
    /^Library open: no\nLibrary database version: unknown \(this version uses \d+\)\nDatabase size: unknown\nFree disk space: \d/,
  )
  // Which apps are found depends on the computer, so any state is accepted as long as each app has
  // one.
  assert.match(sections.get('Connected apps') ?? '', /^claude-desktop: \S+\ncursor: \S+$/)
})

test('the page saves the file, shows it and writes to support', async (t) => {
  const folder = openTestFolder(t)
  const { ask, opened, path } = installForTest(t, folder)
  // Holds only while nothing has been saved in this process, so it must stay ahead of the first
  // save.
  assert.equal(await ask(DIAGNOSTICS_SHOW_CHANNEL), false)

  assert.deepEqual(await ask(DIAGNOSTICS_SAVE_CHANNEL), { path, fileName: 'saved.zip' })
  const { files } = await readZip(readFileSync(path))
  assert.equal(files[0].path, 'report.txt')
  assert.equal(await ask(DIAGNOSTICS_SHOW_CHANNEL), true)
  assert.deepEqual(opened(), { action: 'showItemInFolder', target: path })
  // The path is still remembered after this, so the false that follows comes from looking at the
  // disk again.
  rmSync(path)
  assert.equal(await ask(DIAGNOSTICS_SHOW_CHANNEL), false)
  // A folder in the file's place makes the write fail, and the error must reach the page as advice
  // to choose another place.
  mkdirSync(path)
  await assert.rejects(ask(DIAGNOSTICS_SAVE_CHANNEL), /Choose another place/)

  // "saved.zip" is a plain name, so the message may quote it. The pattern expects it
  // percent-encoded, as part of the link.
  await ask(DIAGNOSTICS_EMAIL_CHANNEL, 'app', 'saved.zip')
  assert.match(opened().target, /^mailto:\S+Drag%20the%20file%20saved\.zip%20from/)
  // The space in "a b.zip" makes it fail the check for plain names, so the message speaks of the
  // diagnostics file without naming it.
  await ask(DIAGNOSTICS_EMAIL_CHANNEL, 'gmail', 'a b.zip')
  assert.match(opened().target, /Please%20attach%20the%20diagnostics%20file/)
  await assert.rejects(ask(DIAGNOSTICS_EMAIL_CHANNEL, 'post', ''), /That email choice isn’t one/)
})

function installForTest(t: TestContext, folder: string) {
  const openLog = join(folder, 'opened')
  // Makes the opener write down what it would open. The variable belongs to the whole process, so
  // it is removed after the test.
  process.env.BRINDLEWICK_TEST_OPEN_LOG = openLog
  t.after(() => delete process.env.BRINDLEWICK_TEST_OPEN_LOG)
  const path = join(folder, 'saved.zip')
  const bridge = new BridgeHost()
  // Always answers with the same path, as if the person had chosen it, so a second save meets
  // whatever stands there.
  const dialogs = { chooseFolder: async () => null, chooseSavePath: async () => path }
  installDiagnostics(bridge, dialogs, sources)
  return {
    path,
    ask: (channel: string, ...args: unknown[]) => bridge.answer(channel, args),
    // Gives only the latest entry of the log, so each check must follow its own action directly.
    opened: () => JSON.parse(readFileSync(openLog, 'utf8').trimEnd().split('\n').at(-1) ?? ''),
  }
}

test('sizes, durations and names read as people write them', () => {
  // 1023 is the last size told in bytes, and 1536 / 1024 gives 1.5 KB. Terabytes are the largest
  // unit: 2^51 / 2^40 is 2048, which is not carried further.
  assert.deepEqual([0, 1023, 1024, 1536, 1048576, 2 ** 51, null].map(formatSize), [
    '0 bytes',
    '1023 bytes',
    '1.0 KB',
    '1.5 KB',
    '1.0 MB',
    '2048.0 TB',
    'unknown',
  ])
  // A negative time counts as zero. 90061 seconds are 1 day, 1 hour, 1 minute and 1 second, and
  // from a day upwards the minutes are dropped.
  assert.deepEqual([-1, 59, 3600, 90061].map(formatDuration), [
    '0 min',
    '0 min',
    '1 h 0 min',
    '1 d 1 h',
  ])
  // Months count from zero here, so 2 is March. The name uses local time with every part padded.
  const name = diagnosticsFileName(new Date(2031, 2, 4, 9, 5))
  assert.equal(name, 'brindlewick-diagnostics-2031-03-04-0905.zip')
  assert.equal(
    apiStateText(31820, { kind: 'port-refused', problem: 'program' }),
    "couldn't open port 31820 (another program has it)",
  )
})
