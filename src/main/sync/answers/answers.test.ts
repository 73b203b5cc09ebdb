import assert from 'node:assert/strict'
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { dataFolder } from '../../dataFolder.ts'
import { createBlock } from '../../library/blocks/blocks.ts'
import { createPrompt } from '../../library/prompts/prompts.ts'
import { getDb } from '../../storage/database.ts'
import { setLibraryConnected, setLibraryLocation } from '../../storage/libraries.ts'
import { runAsClient } from '../../storage/requestContext.ts'
import { enqueueNew } from '../changes/items/outbox.ts'
import { deleteForEveryone } from '../flows/leave.ts'
import { openTestFolders } from '../flows/testLibraries.ts'
import { pagePath } from '../format/layout.ts'
import { pageName } from '../format/pages.ts'
import { openTestFolder, TEAM } from '../pages/testFolder.ts'
import { discardDeviceKeys } from '../store/deviceKeys.ts'
import { clearIssue, clearPassedIssues, listIssues, raiseIssue } from '../store/issues.ts'
import { updateSyncRow } from '../store/syncRow.ts'
import type { IssueCode } from '../texts/issues.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { getAuthorDirectory } from './authors.ts'
import {
  deletedLibraryNotifications,
  libraryNotifications,
  simultaneousEditNotifications,
} from './notifications.ts'
import { getLibrariesOverview } from './overview.ts'
import { getSyncStatus } from './syncStatus.ts'

const DAY_MS = 24 * 60 * 60 * 1000

test('a library tells the worst of what is open', async (t) => {
  await openTestFolder(t)
  const stateWith = (...codes: IssueCode[]) => {
    for (const code of codes) raiseIssue(TEAM, code, 'key', '')
    const { state } = getSyncStatus(TEAM)
    for (const code of codes) clearIssue(TEAM, code)
    return state
  }
  const quiet = ['page-limit', 'too-large', 'older-pcs', 'key-pickup'] as const
  assert.deepEqual(
    [stateWith(...quiet), stateWith('gap'), stateWith('gap', 'gap-overdue')],
    ['synced', 'syncing', 'attention'],
  )
  assert.equal(stateWith('join-request', 'offline'), 'offline')
  updateSyncRow(TEAM, { pending_request: new Uint8Array(1) })
  assert.equal(stateWith(), 'syncing')
  setLibraryConnected(TEAM, false)
  assert.equal(stateWith('clone'), 'offline')
})

test('the window gets its answers also where this computer’s keys can’t be read', async (t) => {
  await openTestFolder(t)
  discardDeviceKeys()
  writeFileSync(join(dataFolder(), 'device-keys.enc'), 'damaged')
  const [, team] = getLibrariesOverview().libraries
  assert.deepEqual([team.library.id, team.sync?.member], [TEAM, false])
  assert.deepEqual(getAuthorDirectory().libraries, { [TEAM]: {} })
})

test('the window learns that an AI app has changed something', async (t) => {
  await openTestFolder(t)
  const block = { name: 'Greeting', type: 'Role', content: 'Hello' }
  const changesAfter = (client: 'mcp' | 'renderer') => {
    runAsClient(client, () => createBlock(block, 'local'))
    return getLibrariesOverview().libraries[0].changes
  }
  const before = changesAfter('renderer')
  assert.equal(changesAfter('renderer'), before)
  assert.notEqual(changesAfter('mcp'), before)
})

test('a library whose pass fails isn’t in step until one succeeds', async (t) => {
  const { sync } = await openTestFolder(t)
  getDb().exec(`CREATE TRIGGER refuse BEFORE INSERT ON sync_signed
    BEGIN SELECT RAISE(ABORT, 'refused'); END`)
  await assert.rejects(sync(), /refused/)
  assert.equal(getSyncStatus(TEAM).state, 'syncing')
  getDb().exec('DROP TRIGGER refuse')
  await sync()
  assert.equal(getSyncStatus(TEAM).state, 'synced')
})

test('a library of which more waits than one pass writes isn’t in step until all has left', async (t) => {
  const { sync } = await openTestFolder(t)
  const gone = Array.from({ length: 2500 }, (_, n) => ({
    ...{ kind: 'block' as const, id: `gone-${n}`, op: 'upsert' as const },
  }))
  enqueueNew(getDb(), TEAM, gone)
  for (const state of ['syncing', 'synced']) {
    await sync()
    assert.equal(getSyncStatus(TEAM).state, state)
  }
})

test('what is over is told for two weeks, and again when it happens again', async (t) => {
  await openTestFolder(t)
  const begin = Date.now()
  t.mock.timers.enable({ apis: ['Date'], now: begin })
  const told = () => getSyncStatus(TEAM).issues.map(({ code }) => code)
  const raise = () => {
    for (const code of ['key-pickup', 'record-missing'] as const) raiseIssue(TEAM, code, 'key', '')
  }
  raise()
  raiseIssue(TEAM, 'fork', 'pc', '')
  t.mock.timers.setTime(begin + 13 * DAY_MS)
  raise()
  assert.deepEqual(told(), ['fork', 'key-pickup', 'record-missing'])
  t.mock.timers.setTime(begin + 15 * DAY_MS)
  clearPassedIssues(TEAM)
  assert.deepEqual([told(), listIssues(TEAM).length], [['fork'], 3])
  t.mock.timers.setTime(begin + 28 * DAY_MS)
  clearPassedIssues(TEAM)
  raise()
  assert.deepEqual(told(), ['fork', 'key-pickup', 'record-missing'])
})

test('the bell shows what waits for somebody, of libraries that sync', async (t) => {
  await openTestFolder(t)
  for (const code of ['gap', 'waiting-for-cloud', 'offline'] as const)
    raiseIssue(TEAM, code, 'k', '')
  getDb().exec("UPDATE sync_issues SET code = 'of-a-newer-version' WHERE code = 'gap'")
  const shown = () => libraryNotifications().map(({ code, title, data }) => [code, title, data.key])
  assert.deepEqual(shown(), [
    ['of-a-newer-version', 'Library notice', 'k'],
    ['offline', 'Can’t reach the library folder', 'k'],
  ])
  setLibraryLocation(TEAM, null)
  assert.deepEqual(shown(), [])
})

test('the bell has one notice for each kind, and one for all folders that are away', async (t) => {
  const { share } = await openTestFolders(t)
  const ids = [(await share('A')).id, (await share('B')).id]
  for (const key of ['1', '2', '3', '4', '5']) {
    const lost = { what: 'value', item: 'Tone', words: `It was: ${key}` }
    const sentence = key === '1' ? SYNC_MESSAGES.choiceReplaced : SYNC_MESSAGES.wordsReplaced
    raiseIssue(ids[0], 'words-replaced', key, sentence(lost))
    raiseIssue(ids[0], 'pc-left', key, `computer ${key}`)
    raiseIssue(ids[0], 'join-request', key, `request ${key}`, 'new-member')
  }
  for (const id of ids) raiseIssue(id, 'offline', 'folder', 'away')
  const items = libraryNotifications()
  const messages = (code: string) =>
    items.filter((item) => item.code === code).map(({ message }) => message)
  assert.equal(messages('words-replaced')[0]?.match(/“Tone”/g)?.length, 4)
  const words = items.find(({ code }) => code === 'words-replaced')?.data.words
  assert.equal(words, 'It was: 1\nIt was: 2\nIt was: 3\nIt was: 4\nIt was: 5')
  assert.deepEqual(messages('pc-left'), ['computer 1\ncomputer 2\ncomputer 3\nAnd 2 more.'])
  assert.equal(messages('join-request').length, 5)
  assert.equal(messages('offline').length, 1)
  assert.match(messages('offline')[0], /\(A and B\)/)
})

test('however much of a folder is damaged, the bell tells it once', async (t) => {
  const { danPc, put, root, sync } = await openTestFolder(t)
  const pages = Array.from({ length: 50 }, (_, number) =>
    pagePath(danPc.keys.deviceId, pageName('2031-01-01', number + 1)),
  )
  for (const page of pages) put(page, 'junk\n')
  for (const _pass of [1, 2]) {
    assert.deepEqual(await sync(), ['altered'])
    assert.equal(libraryNotifications().filter(({ code }) => code === 'altered').length, 1)
  }
  assert.ok(listIssues(TEAM).length < 30)
  for (const page of pages) rmSync(join(root, page))
  assert.deepEqual(await sync(), [])
})

test('somebody else’s save just after one’s own is told for two weeks', async (t) => {
  const { danPc } = await openTestFolder(t)
  const { id } = createBlock({ type: 'Task', name: 'Greeting', content: 'mine' }, TEAM)
  const db = getDb()
  const own = db.prepare('SELECT rowid, created_at AS at FROM block_versions').get()!
  const saved = Date.parse(String(own.at))
  /** The rowid says in which order the versions came to this computer. */
  const told = (seconds: number, rowid: number, now = new Date()) => {
    const createdAt = new Date(saved + seconds * 1000).toISOString()
    db.prepare(`
      INSERT INTO block_versions (rowid, id, block_id, name, type, content, created_at, author_id)
      VALUES (?, 'theirs', ?, 'Greeting', 'Task', '', ?, ?)`).run(
      rowid,
      id,
      createdAt,
      danPc.keys.deviceId,
    )
    const items = simultaneousEditNotifications(now)
    db.exec("DELETE FROM block_versions WHERE id = 'theirs'")
    return items.map(({ message }) => message)
  }
  const after = Number(own.rowid) + 1
  const message = 'Ben edited Greeting at the same time as you. Both versions are in History.'
  assert.deepEqual([told(3, after), told(6, after)], [[message], []])
  assert.deepEqual(told(3, Number(own.rowid) - 1), [])
  assert.deepEqual(told(3, after, new Date(saved + 15 * DAY_MS)), [])

  // In a busy team, most of what was saved is by others.
  for (const name of ['A', 'B', 'C']) createBlock({ type: 'Task', name, content: '' }, TEAM)
  db.prepare("UPDATE block_versions SET author_id = ? WHERE name <> 'Greeting'").run(
    danPc.keys.deviceId,
  )
  assert.deepEqual(told(3, after + 3), [message])

  const { id: promptId } = createPrompt(
    { name: 'Letter', description: '', tags: [], saveMode: 'static', staticText: '' },
    TEAM,
  )
  db.prepare('UPDATE blocks SET scoped_to_prompt_id = ? WHERE id = ?').run(promptId, id)
  assert.deepEqual(told(3, after + 3), [message.replace('Greeting', 'Letter')])
})

test('a library that was deleted for everyone is told of for 30 days', async (t) => {
  const { share } = await openTestFolders(t)
  const { id } = await share('Team')
  await deleteForEveryone(id)
  const titles = (days: number) =>
    deletedLibraryNotifications(new Date(Date.now() + days * DAY_MS)).map(({ title }) => title)
  assert.deepEqual([titles(29).length, titles(31)], [1, []])
  assert.match(titles(0)[0], /Team/)
})
