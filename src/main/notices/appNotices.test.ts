import assert from 'node:assert/strict'
import { test } from 'node:test'
import { mcpToolsFingerprint } from '../../shared/chat/mcpTools.ts'
import { writeSetting } from '../storage/settingRows.ts'
import { openTestLibrary } from '../storage/testLibrary.ts'
import {
  appNotices,
  dismissNotice,
  noteAppStart,
  noteLocalModelsOnOffer,
  noteMcpConnection,
  startLocalModelChecks,
} from './appNotices.ts'
import { listNotifications } from './notifications.ts'
import { noteFailedDownload } from './windowNotices.ts'

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE
const START = Date.parse('2026-01-01T00:00:00Z')
const after = (ms: number) => new Date(START + ms)
const ids = (now = after(0)) => appNotices(now).map(({ id }) => id)
const titles = () => appNotices(after(0)).map(({ title }) => title)

test('what is new shows after an update, not on the first start', (t) => {
  openTestLibrary(t)
  noteAppStart('1.0', false)
  assert.deepEqual(ids(), [])
  noteAppStart('1.1', false)
  noteAppStart('1.1', false)
  assert.deepEqual(ids(), ['whats-new:1.1'])
  assert.equal(dismissNotice('whats-new:0.1'), true)
  noteAppStart('1.1', false)
  assert.deepEqual(ids(), [])
})

test('an install that is older than this record counts as updated', (t) => {
  openTestLibrary(t)
  noteAppStart('1.0', true)
  assert.deepEqual(ids(), ['whats-new:1.0'])
})

test('an AI app with older tools is shown until it has the new ones, or for 14 days', (t) => {
  openTestLibrary(t)
  noteMcpConnection('Claude-Desktop 2.1', 'old', after(0))
  noteMcpConnection(undefined, undefined, after(0))
  assert.deepEqual(ids(), ['ai-app-tools:claude-desktop 2.1', 'ai-app-tools:unknown'])
  assert.match(titles()[0], /^Install .* in Claude Desktop again$/)

  noteMcpConnection('Claude-Desktop 2.1', 'old', after(59 * MINUTE))
  noteMcpConnection(undefined, undefined, after(61 * MINUTE))
  assert.deepEqual(ids(after(14 * DAY)), ids())
  assert.deepEqual(ids(after(14 * DAY + MINUTE)), ['ai-app-tools:unknown'])

  noteMcpConnection(undefined, mcpToolsFingerprint())
  assert.equal(ids().length, 2)
  noteMcpConnection('Claude-Desktop 2.1', mcpToolsFingerprint())
  assert.deepEqual(ids(), [])
})

for (const [client, id, title] of [
  ['cursor-vscode', 'cursor-vscode', "Restart Cursor to get Brindlewick's new tools"],
  ['Visual Studio Code', 'visual studio code', "Restart VS Code to get Brindlewick's new tools"],
  ['помощник', 'unknown', 'An AI app is using older Brindlewick tools'],
  ['__proto__', '__proto__', 'An AI app is using older Brindlewick tools'],
  ['constructor', 'constructor', 'An AI app is using older Brindlewick tools'],
] as const) {
  test(`the notice about "${client}"`, (t) => {
    openTestLibrary(t)
    noteMcpConnection(client, 'old', after(0))
    assert.deepEqual([ids(), titles()], [[`ai-app-tools:${id}`], [title]])
    assert.equal(dismissNotice(`ai-app-tools:${id}`), true)
    assert.deepEqual(ids(), [])
  })
}

test('a new local model is named until it is dismissed or gone', (t) => {
  openTestLibrary(t)
  const offer = (names: string) =>
    noteLocalModelsOnOffer([...names].map((name) => ({ name, displayName: `Model ${name}` })))
  const message = () => appNotices()[0]?.message

  offer('ab')
  assert.equal(message(), undefined)
  offer('abc')
  assert.match(message(), /^Model c is now on offer\. .* try it,/)
  offer('abcde')
  assert.match(message(), /^Model c, Model d and Model e are now on offer\. .* try one,/)
  offer('ab')
  offer('abc')
  assert.equal(message(), undefined)
})

test('each download that failed is told until it is dismissed', (t) => {
  openTestLibrary(t)
  const told = () => listNotifications().filter(({ code }) => code === 'failed-download')
  for (const file of ['a', 'b', 'a']) noteFailedDownload(file, new Error('The download broke off.'))
  const first = told().find(({ title }) => title === '“a” wasn’t saved')
  assert.equal(told().length, 2)
  assert.equal(dismissNotice(first!.id), true)
  assert.deepEqual(
    told().map(({ title }) => title),
    ['“b” wasn’t saved'],
  )
  dismissNotice(told()[0]!.id)
  assert.deepEqual(told(), [])
})

test('a damaged record reads as empty, member by member', (t) => {
  openTestLibrary(t)
  writeSetting('internal:notices', {
    appVersion: 7,
    whatsNew: { version: '1.0', since: '2026' },
    oldAiApps: { cursor: { since: '2026' } },
    newModels: 'none',
  })
  assert.deepEqual(ids(), ['whats-new:1.0'])
  assert.equal(dismissNotice('something-else'), false)
})

test('new local models are looked for after a minute, then daily, whatever fails', async (t) => {
  openTestLibrary(t)
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const read = t.mock.fn(async () => {
    throw new Error('offline')
  })
  startLocalModelChecks(read)
  startLocalModelChecks(read)
  t.mock.timers.tick(MINUTE)
  assert.equal(read.mock.callCount(), 1)
  await new Promise(setImmediate)
  t.mock.timers.tick(DAY)
  assert.equal(read.mock.callCount(), 2)
})
