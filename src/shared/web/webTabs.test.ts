import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  buildChromeUserAgent,
  cleanHistoryTitle,
  defaultWebBookmarks,
  hostLabel,
  isNewVisit,
  isWebTabUrl,
  matchesWebHistoryQuery,
  newWindowAction,
  normalizeWebBookmarks,
  normalizeWebHistoryDays,
  parseInsertTextRequest,
  sameBookmarkUrl,
  webHistoryCutoff,
} from './webTabs.ts'

const longest = `https://a.example/${'x'.repeat(8192 - 18)}`

for (const [value, expected] of [
  ['http://localhost', true],
  [longest, true],
  [`${longest}x`, false],
  ['https://', false],
  ['file:///etc/passwd', false],
  ['javascript:alert(1)', false],
  [['https://a.example'], false],
] as const) {
  test(`isWebTabUrl: ${String(value).slice(0, 30)}`, () => {
    assert.equal(isWebTabUrl(value), expected)
  })
}

test('hostLabel drops one "www." and gives back what is no address', () => {
  assert.equal(hostLabel('https://www.www.example/a'), 'www.example')
  assert.equal(hostLabel('www.example'), 'www.example')
})

test('two addresses are one bookmark but for their query', () => {
  assert.equal(sameBookmarkUrl('https://a.example/b/#top', 'https://a.example/b'), true)
  assert.equal(sameBookmarkUrl('https://a.example/?q=1', 'https://a.example/?q=2'), false)
})

test('stored bookmarks: the usable ones, each id once', () => {
  assert.deepEqual(normalizeWebBookmarks(null), defaultWebBookmarks())
  assert.deepEqual(normalizeWebBookmarks([]), [])
  const url = 'https://www.a.example/'
  const stored = [{ url, title: ' ' }, { url, title: 'Again' }, { url: 'data:,x', id: 'x' }, 'y']
  assert.deepEqual(normalizeWebBookmarks(stored), [{ id: url, title: 'a.example', url }])
  const many = Array.from({ length: 250 }, (_, n) => ({ id: ` ${n} `, title: 'A', url }))
  assert.deepEqual(normalizeWebBookmarks(many).at(-1), { id: '199', title: 'A', url })
})

test('a bookmark without an id can be saved again however long its address', () => {
  assert.equal(normalizeWebBookmarks([{ url: longest }])[0]?.id.length, 200)
})

for (const [url, disposition, features, expected] of [
  ['', 'foreground-tab', '', 'popup'],
  ['https://a.example', 'foreground-tab', 'width=300', 'popup'],
  ['https://a.example', 'new-window', '', 'popup'],
  ['https://a.example', 'background-tab', ' ', 'tab'],
  ['mailto:ana@a.example', 'new-window', '', 'external'],
  ['file:///etc/passwd', 'foreground-tab', '', 'deny'],
  ['no address', 'foreground-tab', '', 'deny'],
] as const) {
  test(`a new window for "${url}" (${disposition} ${features}): ${expected}`, () => {
    assert.equal(newWindowAction({ url, disposition, features }).kind, expected)
  })
}

test('parseInsertTextRequest takes only a page and a text of a sensible length', () => {
  const request = { webContentsId: 3, text: 'x' }
  assert.deepEqual(parseInsertTextRequest({ ...request, more: 1 }), request)
  for (const wrong of [{ text: '' }, { text: 'x'.repeat(1_000_001) }, { webContentsId: 1.5 }]) {
    assert.equal(parseInsertTextRequest({ ...request, ...wrong }), null)
  }
  assert.equal(parseInsertTextRequest(null), null)
})

test('the user agent names the system and the major version', () => {
  assert.match(buildChromeUserAgent('linux', ''), /\(X11; Linux x86_64\).* Chrome\/0\.0\.0\.0 /)
  assert.match(buildChromeUserAgent('win32', '131.0.1.2'), /Windows NT.* Chrome\/131\.0\.0\.0 /)
})

test('history days out of range read as 30; the cutoff is whole days ago', () => {
  assert.deepEqual([366, -1, 2.5, '30', 0].map(normalizeWebHistoryDays), [30, 30, 30, 30, 0])
  const now = new Date('2026-03-02T10:00:00.000Z')
  assert.equal(webHistoryCutoff(0, now), null)
  assert.equal(webHistoryCutoff(1, now), '2026-03-01T10:00:00.000Z')
})

test('the same page within a minute is no new visit', () => {
  const url = 'https://a.example/'
  const newest = { id: '1', url, title: '', visitedAt: '2026-03-02T10:00:00.000Z' }
  const after = (ms: number) => new Date(Date.parse(newest.visitedAt) + ms)
  assert.equal(isNewVisit(newest, url, after(59_999)), false)
  assert.equal(isNewVisit(newest, url, after(60_000)), true)
  assert.equal(isNewVisit(newest, url, after(-5000)), true)
  assert.equal(isNewVisit(newest, 'https://b.example/', after(1)), true)
  assert.equal(isNewVisit(null, 'about:blank', after(1)), false)
})

test('titles are cleaned and searched together with the address', () => {
  const url = 'https://a.example/notes'
  assert.equal(cleanHistoryTitle('  Two\n\twords ', url), 'Two words')
  assert.equal(cleanHistoryTitle(url, url), '')
  assert.equal(cleanHistoryTitle('x'.repeat(600), url).length, 500)

  const entry = { id: '1', url, title: 'Weekly plan', visitedAt: '' }
  assert.equal(matchesWebHistoryQuery(entry, ' NOTES plan'), true)
  assert.equal(matchesWebHistoryQuery(entry, 'plan other'), false)
  assert.equal(matchesWebHistoryQuery(entry, '  '), true)
})
