import assert from 'node:assert/strict'
import dns, { type LookupAddress } from 'node:dns'
import { once } from 'node:events'
import { createServer } from 'node:http'
import { syncBuiltinESMExports } from 'node:module'
import type { AddressInfo } from 'node:net'
import { test } from 'node:test'
import {
  WEB_CLEAR_DATA_CHANNEL,
  WEB_FAVICON_CHANNEL,
  WEB_INSERT_TEXT_CHANNEL,
  WEB_OPEN_IN_BROWSER_CHANNEL,
} from '../../bridge/channels.ts'
import { BridgeHost } from '../../platform/window/bridgeHost.ts'
import type { Guest } from '../../platform/window/guest.ts'
import { MAX_FAVICON_BYTES } from '../../shared/web/webTabs.ts'
import { openTestLibrary } from '../storage/testLibrary.ts'
import { listWebHistory, recordWebVisit } from './webHistory.ts'
import { installWebTabs } from './webTabs.ts'

type Answer = (error: null, found: LookupAddress[]) => void

const TAB = 1
const POPUP = 2

/** A window with one tab and its popup, which note what is done to them. */
function openWindow(page: Partial<Guest> = {}, clearing: Promise<unknown> = Promise.resolve()) {
  // Shared by the window and both of its guests, so it holds their actions in the order in which
  // they happened.
  const done: string[] = []
  const guest = (isPopup: boolean) =>
    ({
      isPopup,
      address: () => 'https://a.example/',
      async focusField() {
        done.push('focus')
        return true
      },
      // Room for at most nine characters: "Hello" with 5 fits, "Hello, world" with 12 doesn't.
      hasRoomFor: async (length: number) => length < 10,
      paste: async () => void done.push('paste'),
      ...page,
    }) as unknown as Guest
  const guests = new Map([
    [TAB, guest(false)],
    [POPUP, guest(true)],
  ])
  const bridge = new BridgeHost()
  installWebTabs({
    bridge,
    // The same guests are given out on every call. An id that isn't among them gives null, as for
    // a closed tab.
    getMainWindow: () => ({
      webTab: (id) => guests.get(id) ?? null,
      webTabs: () => [...guests.values()],
      copyText: async (text) => void done.push(`copy ${text}`),
      clearWebData: () => clearing.then(() => void done.push('clear')),
    }),
    openLink: (address) => void done.push(`open ${address}`),
  })
  // Requests go through the bridge and not straight to a function, so the checks of their form are
  // tested too.
  return { done, ask: (channel: string, request?: unknown) => bridge.answer(channel, [request]) }
}

test('a text is on the clipboard before anything else can fail', async () => {
  const text = 'Hello'
  const usual = openWindow()
  const request = { webContentsId: TAB, text }
  assert.deepEqual(await usual.ask(WEB_INSERT_TEXT_CHANNEL, request), { inserted: true })
  // The copy comes first, so the person can still paste the text by hand when a later step fails.
  assert.deepEqual(usual.done, ['copy Hello', 'focus', 'paste'])

  const long = openWindow()
  const answer = await long.ask(WEB_INSERT_TEXT_CHANNEL, { ...request, text: 'Hello, world' })
  assert.deepEqual(answer, { inserted: false, isTooLong: true })
  // The field was focused, but nothing was pasted, not even the part that would fit.
  assert.deepEqual(long.done, ['copy Hello, world', 'focus'])

  // A page that fails gives an ordinary answer instead of a rejected request, and it isn't
  // reported as a text that is too long.
  const hanging = openWindow({
    async focusField() {
      throw new Error('The page does not answer.')
    },
  })
  assert.deepEqual(await hanging.ask(WEB_INSERT_TEXT_CHANNEL, request), { inserted: false })
  assert.deepEqual(hanging.done, ['copy Hello'])
})

test('only tabs get texts, and only web addresses are opened', async () => {
  const { ask, done } = openWindow()
  const insert = (webContentsId: unknown, text: unknown) =>
    ask(WEB_INSERT_TEXT_CHANNEL, { webContentsId, text })
  // The window knows the popup's id, and yet it is answered like the unknown id 9.
  await assert.rejects(() => insert(POPUP, 'x'), /That tab is closed\./)
  await assert.rejects(() => insert(9, 'x'), /That tab is closed\./)
  await assert.rejects(() => insert('1', 'x'), /Invalid request\./)
  await assert.rejects(() => insert(TAB, ''), /Invalid request\./)
  const open = (url: string) => ask(WEB_OPEN_IN_BROWSER_CHANNEL, { url })
  await assert.rejects(() => open('file:///etc/passwd'), /Invalid request\./)
  // The refused requests left no trace: not even the clipboard was written, though that is the
  // first step of an insertion.
  assert.deepEqual(done, [])
  await open('https://a.example/')
  assert.deepEqual(done, ['open https://a.example/'])
})

test('only a small image becomes the icon of a tab', async (t) => {
  // The query of each request chooses the type and size of the answer. The body is filled with the
  // cookie that came along, so the bytes show whether the headers of the tab were sent.
  const site = createServer((request, response) => {
    const { type, size } = Object.fromEntries(new URL(request.url!, 'http://a').searchParams)
    response.setHeader('Content-Type', type!)
    // In two steps, so that the size isn't declared.
    response.write(Buffer.alloc(Number(size), request.headers.cookie))
    response.end()
  })
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await once(site.listen(0, '127.0.0.1'), 'listening')
  t.after(() => site.close())
  const { port } = site.address() as AddressInfo
  const requestHeaders = async () => ({ Cookie: 'icon' })
  // The page itself lies on this computer here, so its icon may come from there. The next test has
  // pages from outside.
  const { ask } = openWindow({ requestHeaders, address: () => 'http://localhost/' })
  const icon = (type: string, size = 4, webContentsId = TAB) => {
    const url = `http://127.0.0.1:${port}/?${new URLSearchParams({ type, size: `${size}` })}`
    return ask(WEB_FAVICON_CHANNEL, { webContentsId, url })
  }
  // The type comes back in lower case and without its charset. The base64 text is the word "icon",
  // which is the cookie.
  assert.equal(await icon('Image/SVG+xml; charset=utf-8'), 'data:image/svg+xml;base64,aWNvbg==')
  // In turn: no image, no type, an image type without a name, and one with a quotation mark in it.
  for (const type of ['text/html', '', 'image/', 'image/x"y']) assert.equal(await icon(type), null)
  // The limit itself is still allowed, and one byte more is not. As no size is declared, that
  // shows only while the body is read.
  assert.notEqual(await icon('image/png', MAX_FAVICON_BYTES), null)
  assert.equal(await icon('image/png', MAX_FAVICON_BYTES + 1), null)
  assert.equal(await icon('image/png', 0), null)
  // A popup gets no icon, but also no error, unlike with the insertion of a text.
  assert.equal(await icon('image/png', 4, POPUP), null)
})

test('no page from outside reaches this computer or its network by an icon', async (t) => {
  // Each path that reaches the server is noted, because an empty answer alone wouldn't prove that
  // nothing was sent.
  const asked: string[] = []
  const device = createServer((request, response) => {
    asked.push(request.url!)
    if (request.url === '/away') response.writeHead(302, { Location: '/icon' }).end()
    else response.writeHead(200, { 'Content-Type': 'image/png' }).end('icon')
  })
  await once(device.listen(0, '127.0.0.1'), 'listening')
  t.after(() => device.close())
  const { port } = device.address() as AddressInfo
  const icon = (page: string, url: string) =>
    openWindow({ requestHeaders: async () => ({}), address: () => page }).ask(WEB_FAVICON_CHANNEL, {
      webContentsId: TAB,
      url,
    })
  // Any site can give its names such addresses.
  const { mock } = t.mock.method(
    dns,
    'lookup',
    (_name: string, _options: unknown, answer: Answer) =>
      answer(null, [{ address: '127.0.0.1', family: 4 }]),
  )
  // Carries the replaced lookup over to modules that import it from node:dns by name. It has to
  // run again after the restoring, or they would keep the replacement.
  syncBuiltinESMExports()
  t.after(() => {
    mock.restore()
    syncBuiltinESMExports()
  })
  // Four ways to name this computer: its address, its usual name, the address wrapped in IPv6, and
  // an ordinary name that the replaced lookup leads here.
  for (const host of ['127.0.0.1', 'localhost', '[::ffff:127.0.0.1]', 'device.a.example']) {
    assert.equal(await icon('https://a.example/', `http://${host}:${port}/icon`), null, host)
  }
  assert.deepEqual(asked, [])
  // A page of the local network may load from it. The redirect is followed, so both paths arrive,
  // one after the other.
  assert.notEqual(await icon('http://router/', `http://127.0.0.1:${port}/away`), null)
  assert.deepEqual(asked, ['/away', '/icon'])
})

test('clearing the data also empties the history, unless it fails', async (t) => {
  openTestLibrary(t)
  recordWebVisit('https://a.example/', 'A')
  // The window fails to clear its data. The request fails with the same message, and the history
  // keeps its entry.
  const broken = openWindow({}, Promise.reject(new Error('The window is busy.')))
  await assert.rejects(broken.ask(WEB_CLEAR_DATA_CHANNEL), { message: 'The window is busy.' })
  assert.equal(listWebHistory({}).entries.length, 1)
  const { ask, done } = openWindow()
  await ask(WEB_CLEAR_DATA_CHANNEL)
  assert.deepEqual(done, ['clear'])
  assert.deepEqual(listWebHistory({}).entries, [])
})
