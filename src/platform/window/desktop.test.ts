// Needs a process of its own: it starts a browser.

import assert from 'node:assert/strict'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { build } from 'vite'
import { PATIENCE_MS } from '../../../tests/support/patience.ts'
import type { AppWindow } from './appWindow.ts'
import { BridgeHost } from './bridgeHost.ts'
import { createCertificate } from './certificate.ts'
import { type Desktop, startDesktop } from './desktop.ts'
import type { WindowSettings } from './fillWindow.ts'
import { findBrowser } from './findBrowser.js'
import type { Guest } from './guest.ts'
import { Connection } from './protocol.ts'
import { Spelling } from './spelling.ts'

const folder = mkdtempSync(join(tmpdir(), 'desktop-'))
const certificate = createCertificate()
const opened: string[] = []
const notSaved: string[] = []
/** What the page knew of running downloads whenever the person was asked where to save one. */
const running: unknown[] = []
const bridge = new BridgeHost()
let site: Server
let api: Server
let menusMade = 0
let desktop: Desktop
let window: AppWindow
let settings: WindowSettings

before(async () => {
  await build({
    configFile: false,
    root: fileURLToPath(new URL('./testPages', import.meta.url)),
    logLevel: 'error',
    build: { outDir: join(folder, 'pages') },
  })
  site = createServer((request, response) => {
    response.setHeader('Content-Type', 'text/html')
    if (request.url === '/framed') {
      response.end(`<body style="height: 100vh"
        onclick="open('/popup', '', 'width=400')">`)
      return
    }
    if (request.url === '/note') {
      response.end(`<body style="margin: 0"><textarea oninput="parent.postMessage(value, '*')"
        onfocus="parent.postMessage('focused', '*'); onfocus = null"
        style="position: fixed; inset: 10px 0 0 20px">I recieve it</textarea>`)
      return
    }
    if (request.url?.startsWith('/locked')) {
      response.writeHead(401, { 'WWW-Authenticate': 'Basic realm="Here"' })
      response.end(`<script>parent.postMessage('asked', '*')</script>`)
      return
    }
    if (request.url === '/file') {
      response.setHeader('Content-Disposition', 'attachment; filename="their file.txt"')
      response.end('content')
      return
    }
    response.setHeader('X-Frame-Options', 'DENY')
    if (request.url === '/')
      response.setHeader('Set-Cookie', 'seen=yes; SameSite=Strict; Max-Age=999')
    response.end(`<title>${request.headers.cookie ?? 'new here'}</title><input autofocus>`)
  })
  api = createSecureServer(certificate, (request, response) => {
    response.setHeader('Access-Control-Allow-Origin', request.headers.origin ?? '')
    response.end('answer')
  })
  await Promise.all([site, api].map((server) => once(server.listen(0, '127.0.0.1'), 'listening')))
  await start()
})

after(async () => {
  await desktop?.close()
  site.close()
  api.close()
  // What the browser was writing may come a moment after its end.
  rmSync(folder, { recursive: true, maxRetries: 9 })
})

/** As somebody does who presses their keys as soon as the window appears, still empty. */
async function openTools(connection: Connection, targetId: string) {
  const { send } = connection.browser
  const open = 'Target.openDevTools' as 'Target.activateTarget' // newer than the types
  await send.call(connection.browser, open, { targetId })
}

/** The browser of the last start. */
let connection: Connection
const { findTarget } = Connection.prototype
Connection.prototype.findTarget = async function (...args) {
  connection = this
  const found = await findTarget.apply(this, args)
  await openTools(this, found.targetId)
  return found
}

async function start(env: NodeJS.ProcessEnv = {}) {
  desktop = await startDesktop({
    profileFolder: join(folder, 'a profile'),
    pagesFolder: join(folder, 'pages'),
    trustedKey: certificate.fingerprint,
    async chooseDownloadPath(name) {
      running.push(await window.evaluate('brindleWick.downloadsRunning'))
      return join(folder, name)
    },
    onDownloadFailed: (name) => notSaved.push(name),
    onDownloadsRunning: (count) => window.push('brindlewick:downloads-running', count),
    env: { ...process.env, DISPLAY: '', WAYLAND_DISPLAY: '', ...env },
  })
  const port = portOf(api)
  const spelling = new Spelling(join(folder, 'words'))
  settings = {
    rendererToken: 'secret',
    apiPort: 1,
    secureApiPorts: { calls: port, streams: port },
    bridge,
    theme: () => 'light',
    openLink: (address) => opened.push(address),
    spelling,
    contextMenu: (page, { misspelledWord, dictionarySuggestions: [word] }) =>
      misspelledWord ? [{ label: word, choose: () => page.replaceMisspelling(word) }] : [],
    webContextMenu(page, { dictionarySuggestions: [word = ''] }) {
      menusMade += 1
      const replace = { label: word, choose: () => page.replaceMisspelling(word) }
      return [replace, { label: 'Paste', choose: () => page.edit('paste') }]
    },
  }
  window = await desktop.openWindow(settings)
}

test('only the page itself gets the token: no frame in it, and no web tab', async () => {
  assert.equal(await window.evaluate('brindleWick.rendererToken'), 'secret')

  const traces = `Object.getOwnPropertyNames(self).filter((name) => /brindle/i.test(name)).join()`
  const inFrame = `new Promise((resolve) => {
    const frame = document.body.appendChild(document.createElement('iframe'))
    frame.onload = () => resolve([frame.contentDocument.title, 'brindleWick' in frame.contentWindow])
    frame.src = '/inner.html'
  })`
  assert.deepEqual(await window.evaluate(inFrame), ["A frame inside the window's page", false])

  const tab = await openSite('/')
  assert.equal(await tab.evaluate(traces), '')
})

test('no developer tools stay open, from the window’s first moment on', async () => {
  const areOpen = async () => {
    const { targetInfos } = await connection.browser.send('Target.getTargets')
    return targetInfos.some(({ url }) => url.startsWith('devtools:'))
  }
  assert.equal(await areOpen(), false)
  const window = (await connection.browser.send('Target.getTargets')).targetInfos[0]
  await openTools(connection, window.targetId)
  while (await areOpen()) await wait(20)
})

test('the page calls the API over TLS and the back end over the bridge', async () => {
  assert.equal(
    await window.evaluate('fetch(brindleWick.apiOrigins.calls).then((answer) => answer.text())'),
    'answer',
  )
  bridge.handle('brindlewick:pick-folder', async (request) => request)
  assert.deepEqual(await window.evaluate(`brindleWick.pickFolder('Where?')`), { title: 'Where?' })
  bridge.handle('brindlewick:save-file', async () => {
    throw new Error('The disk is full.')
  })
  await assert.rejects(() => window.evaluate(`brindleWick.saveFile()`), /The disk is full\./)

  await window.evaluate(`window.heard = []
    const stop = brindleWick.onDeepLink((target) => heard.push(target.id))
    brindleWick.updates.onState((state) => heard.push(state.status))
    brindleWick.onSettingsSynced(() => { heard.push('synced'); stop() })`)
  window.push('brindlewick:deep-link', { kind: 'prompt', id: 'a "b"' })
  window.push('brindlewick:update-state', { status: 'ready', version: '2' })
  window.push('brindlewick:update-state', { status: 'idle' })
  window.push('brindlewick:settings-synced')
  window.push('brindlewick:deep-link', { kind: 'prompt', id: 'too late' })
  assert.deepEqual(await window.evaluate('heard'), ['a "b"', 'idle', 'synced'])
})

test('nothing leads out of the page', async () => {
  for (const [way, address] of [
    [`document.getElementById('away').click()`, 'https://elsewhere.example/'],
    [`document.getElementById('new').click()`, 'https://elsewhere.example/new'],
    [`location.href = 'https://elsewhere.example/there'`, 'https://elsewhere.example/there'],
    [`window.open('mailto:ana@a.example')`, 'mailto:ana@a.example'],
  ]) {
    opened.length = 0
    await window.evaluate(`${way}; undefined`)
    assert.deepEqual(opened, [address])
  }
  await window.evaluate(`location.hash = 'part'`)
  assert.equal(
    await window.evaluate('location.pathname + location.hash + document.title'),
    '/#partTest pages',
  )
})

test('no key opens the developer tools, and those for texts work', async () => {
  const heldBack = `[
    { key: 'F12' },
    ...['I', 'J', 'C'].map((key) => ({ key, ctrlKey: true, shiftKey: true })),
    ...['c', 'v', 'z'].map((key) => ({ key, ctrlKey: true })),
  ].filter((keys) => {
    const event = new KeyboardEvent('keydown', { ...keys, bubbles: true, cancelable: true })
    return !document.body.dispatchEvent(event)
  }).map(({ key }) => key)`
  assert.deepEqual(await window.evaluate(heldBack), ['F12', 'I', 'J', 'C'])
})

test('a page that asks about unsaved work itself stays', async () => {
  await window.evaluate('window.onbeforeunload = (event) => event.preventDefault()')
  await assert.rejects(() => window.evaluate('navigation.reload().committed'), /AbortError/)
  await window.evaluate('window.onbeforeunload = null')
})

test('a misspelled word is replaced from the right-click menu, which gives way to what takes the focus', async () => {
  const isOpen = `document.querySelector(':popover-open') !== null`
  const open = async () => {
    await window.evaluate(`{
      const { left, top, height } = document.getElementById('field').getBoundingClientRect()
      const place = { clientX: left + 25, clientY: top + height / 2, bubbles: true, cancelable: true }
      document.getElementById('field').focus()
      document.getElementById('field').dispatchEvent(new MouseEvent('contextmenu', place))
    }`)
    await until(window, isOpen)
  }
  await open()
  // As the lock does, when the person has gone.
  await window.evaluate(`{
    const password = document.body.appendChild(document.createElement('input'))
    password.focus({ preventScroll: true })
    password.remove()
  }`)
  await until(window, `!(${isOpen})`)
  await open()
  await window.evaluate(`for (const key of ['ArrowDown', 'Enter']) {
    window.dispatchEvent(new KeyboardEvent('keydown', { key }))
  }`)
  await until(window, `document.getElementById('field').value === 'I receive it'`)
})

test('a download lands where the person wants it, or they are told', async () => {
  const download = (name: string) =>
    window.evaluate(`{
      const link = document.createElement('a')
      link.href = URL.createObjectURL(new Blob(['content']))
      link.download = '${name}'
      link.click()
    }`)
  mkdirSync(join(folder, 'taken.txt'))
  await download('taken.txt')
  await waitFor('the person is told', () => notSaved.includes('taken.txt'))
  await download('my file.txt')
  await openSite('/')
  await window.evaluate(`tab.go('${siteAddress()}/file')`)
  for (const name of ['my file.txt', 'their file.txt']) {
    const path = join(folder, name)
    await waitFor('the file is there', () => existsSync(path))
    assert.equal(readFileSync(path, 'utf8'), 'content')
  }
  assert.equal(running[0], 1)
})

test('text goes into the focused field of a web tab, and the clipboard keeps it', async () => {
  const tab = await openSite('/')
  await until(tab, `document.activeElement?.localName === 'input'`)
  await tab.click(20, 20) // also while the person is in the tab
  await window.copyText('from the clipboard')
  assert.equal(await tab.focusField(), true)
  await tab.paste()
  await tab.edit('paste')
  await until(tab, `document.querySelector('input').value === 'from the clipboard'.repeat(2)`)
  await tab.evaluate(`document.querySelector('input').maxLength = 40`)
  assert.deepEqual([await tab.hasRoomFor(4), await tab.hasRoomFor(5)], [true, false])
  await tab.evaluate(`document.querySelector('input').type = 'password'`)
  assert.equal(await tab.focusField(), false)
})

test('text also goes into a field that stands in an element of the site’s own making', async () => {
  const tab = await openSite('/')
  await tab.evaluate(`{
    const root = document.body.appendChild(document.createElement('div')).attachShadow({ mode: 'open' })
    field = root.appendChild(document.createElement('textarea'))
    field.focus()
  }`)
  await window.copyText('typed')
  assert.equal(await tab.focusField(), true)
  await tab.paste()
  await until(tab, `field.value === 'typed'`)
})

test('a site’s cookies go along to its own addresses only', async () => {
  const tab = await openSite('/')
  const cookieFor = async (address: string) => (await tab.requestHeaders(address)).Cookie
  assert.equal(await cookieFor(`${siteAddress()}/icon`), 'seen=yes')
  assert.equal(await cookieFor('http://127.0.0.1:1/icon'), undefined)
})

test('pages of web tabs open popups and tabs, and lead nowhere else', async () => {
  const tab = await openSite('/')
  await pressFor(tab, `popup = open('/popup', '', 'width=500,height=20')`)
  await told('popup', 'address', `${siteAddress()}/popup`)
  await told('tab', 'popup', 500, 240)
  assert.equal(await tab.evaluate('popup.opener === window'), true)
  await tab.evaluate('popup.close()')
  await told('popup', 'closed')

  await pressFor(tab, `open('/other', '_blank')`)
  await told('tab', 'open tab', `${siteAddress()}/other`)

  opened.length = 0
  await pressFor(tab, `location.href = 'mailto:ana@a.example'`)
  await waitFor('the mail program is asked for', () => opened.length > 0)
  assert.deepEqual(opened, ['mailto:ana@a.example'])
  assert.equal(await tab.evaluate('location.pathname'), '/')

  await tab.evaluate(
    `document.body.innerHTML = '<a href="/beside" style="position: fixed; inset: 0">'`,
  )
  await tab.click(300, 300, 'middle')
  await told('tab', 'open tab', `${siteAddress()}/beside`)
})

test('a page gets one window for each press in it, and none by itself', async () => {
  const tab = await openSite('/')
  const flood = `for (let n = 0; n < 30; n++) { open('/tab'); open('/popup', '', 'width=400') }`
  const countOpened = `told.filter((event) => /popup|open tab/.test(event[1])).length`
  await tab.evaluate(`${flood}; 0`)
  await tab.evaluate(`for (let n = 0; n < 5; n++) location.href = 'mailto:a@a.example'; 0`)
  await wait(500)
  assert.equal(await window.evaluate(countOpened), 0)

  opened.length = 0
  await pressFor(tab, flood)
  await until(window, `${countOpened} > 0`)
  await wait(500)
  assert.equal(await window.evaluate(countOpened), 1)
  assert.deepEqual(opened, [])
})

test('a click in a frame of another site lets that frame log in by a popup', async () => {
  const tab = await openSite('/')
  const other = siteAddress().replace('127.0.0.1', 'localhost')
  await tab.evaluate(`{
    const frame = document.createElement('iframe')
    frame.src = '${other}/framed'
    frame.style.cssText = 'position: fixed; inset: 0; width: 100%; height: 100%'
    document.body.append(frame)
  }`)
  // It takes clicks for a moment before we hear of them.
  const isOpen = `told.some((event) => event[1] === 'popup')`
  await waitFor('the popup opens', async () => {
    await tab.click(100, 100)
    for (let n = 0; n < 50 && !(await window.evaluate(isOpen)); n++) await wait(20)
    return window.evaluate(isOpen)
  })
  await told('tab', 'popup', 400, 600)
})

test('a page makes up no right clicks', async () => {
  const tab = await openSite('/')
  const click = `new MouseEvent('contextmenu', { bubbles: true, cancelable: true })`
  menusMade = 0
  await tab.evaluate(`document.body.dispatchEvent(${click})`)
  await tab.click(300, 300, 'right')
  await waitFor('the menu of the true one', () => menusMade > 0)
  assert.equal(menusMade, 1)
  await window.evaluate(`window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))`)
})

for (const [whose, host] of [
  ['of the page itself', '127.0.0.1'],
  ['of another site', 'localhost'],
] as const) {
  test(`text goes into the field of a frame ${whose} that the person was in`, async () => {
    const tab = await openNote(host)
    await window.copyText('typed')
    await leaveTab(tab)
    assert.equal(await tab.focusField(), true)
    await tab.paste()
    await until(tab, `document.title.includes('typed')`)
  })

  test(`the right-click menu opens in a frame ${whose}, and works there`, async () => {
    const tab = await openNote(host)
    await window.copyText('!')
    const open = async () => {
      await tab.click(...IN_NOTE, 'right')
      await until(window, `document.querySelector(':popover-open') !== null`)
      // Nobody chooses faster than the focus has gone to the menu.
      await until(tab, '!document.hasFocus()')
      const corner = await window.evaluate(`{
        const menu = document.querySelector(':popover-open').shadowRoot.querySelector('[role=menu]')
        const [{ left, top }, tab] = [menu, document.querySelector('controlledframe')]
          .map((element) => element.getBoundingClientRect())
        ;[left - tab.left, top - tab.top]
      }`)
      assert.deepEqual(corner, [95, 122])
    }
    const choose = async (arrow: string, outcome: string) => {
      // The menu closes when a busy browser gives the focus back to the tab: one clicks again then.
      for (let tries = 0; tries < 3 && !(await tab.evaluate(outcome)); tries++) {
        await open()
        await window.evaluate(`for (const key of ['${arrow}', 'Enter']) {
          window.dispatchEvent(new KeyboardEvent('keydown', { key }))
        }`)
        for (let n = 0; n < 250 && !(await tab.evaluate(outcome)); n++) await wait(20)
      }
      await until(tab, outcome)
    }
    await choose('ArrowDown', `document.title === 'I receive it'`)
    await choose('ArrowUp', `document.title.includes('!')`)
  })
}

test('a site that refuses frames shows in a web tab, and knows it again after a restart', async () => {
  await openSite('/')
  await window.evaluate(`localStorage.setItem('kept', 'too')`)
  await desktop.close()
  await start()
  await openSite('/')
  await told('tab', 'looks', 'seen=yes', `${siteAddress()}/favicon.ico`)
  assert.equal(await window.evaluate(`localStorage.getItem('kept')`), 'too')

  const [tab] = window.webTabs()
  await tab.evaluate(`caches.open('offline').then(() => document.title = 'stored'); 0`)
  await until(tab, `document.title === 'stored'`)
  await window.clearWebData()
  await tab.evaluate(`caches.keys().then((names) => document.title = 'left ' + names.length); 0`)
  await until(tab, `document.title === 'left 0'`)
  await openSite('/again')
  await told('tab', 'looks', 'new here', `${siteAddress()}/favicon.ico`)
})

test('neither a page nor a frame in it can have the person asked for a password for ever', async () => {
  const tab = await openSite('/')
  const locked = `${siteAddress().replace('127.0.0.1', 'localhost')}/locked`
  await tab.evaluate(`{
    window.asked = 0
    const frame = document.createElement('iframe')
    onmessage = () => { frame.src = '${locked}?' + ++asked }
    frame.src = '${locked}'
    document.body.append(frame)
  }`)
  await until(tab, 'asked >= 6')
  const arrives = async () => {
    await window.evaluate(`told.length = 0; tab.go('${siteAddress()}/locked')`)
    await told('tab', 'loading', false)
    return window.evaluate(`told.some(([, event]) => event === 'address')`)
  }
  let more = 0
  while (await arrives()) more += 1
  // The browser may have begun to ask for the frame before we heard of it.
  assert.ok(more < 3, `${more} more questions`)
})

test('a page that asks for ever holds only its own tab', async () => {
  const tab = await openSite('/')
  tab.evaluate(`while (true) alert('Stay!')`).catch(() => {})
  await told('tab', 'alert', '127.0.0.1', 'Stay!')
  assert.equal(await window.evaluate('1 + 1'), 2)
  await assert.rejects(() => tab.focusField(), /does not answer/)
  await window.evaluate(`told.length = 0; answers.shift()('')`)
  await told('tab', 'alert', '127.0.0.1', 'Stay!')
  await window.evaluate('tab.close()')
  await waitFor('the tab is closed', () => tab.isClosed())
})

test('a taken port costs the sign-ins for one run, and no longer', async () => {
  await window.evaluate(`localStorage.setItem('kept', 'still')`)
  const port = Number(new URL(window.address()).port)
  await desktop.close()
  const other = createServer().listen(port, '127.0.0.1')
  await start()
  assert.equal(desktop.takenPort, port)
  assert.equal(await window.evaluate(`localStorage.getItem('kept')`), null)

  await desktop.close()
  other.close()
  await start()
  assert.equal(desktop.takenPort, null)
  assert.equal(await window.evaluate(`localStorage.getItem('kept')`), 'still')
})

test('a page that has stopped can be shown anew', async () => {
  await window.evaluate(`window.isOld = true`)
  const stopped = new Promise<void>((resolve, reject) => {
    settings.onStopped = ({ reload }) => void reload().then(() => resolve(), reject)
  })
  const { targetInfos } = await connection.browser.send('Target.getTargets')
  const page = await connection.attach(targetInfos.find(({ type }) => type === 'app')!.targetId)
  page.send('Page.crash').catch(() => {}) // nothing is left to answer
  await stopped
  // Until the new page is there, neither answers.
  const isOld = () => window.evaluate('window.isOld ?? !window.brindleWick').catch(() => true)
  while (await isOld()) await wait(20)
  assert.equal(await window.evaluate('brindleWick.rendererToken'), 'secret')
})

test('after a crash of its browser, the window opens again', async () => {
  const { processInfo } = await connection.browser.send('SystemInfo.getProcessInfo')
  const closed = new Promise<void>((resolve) => window.on('closed', resolve))
  process.kill(processInfo.find(({ type }) => type === 'browser')!.id, 'SIGKILL')
  await closed
  assert.equal(await desktop.hasCrashed(), true)
  window = await desktop.openWindow(settings)
  assert.equal(await window.evaluate('brindleWick.rendererToken'), 'secret')
})

test('a browser without isolated apps shows the same page, but no web tabs', async (t) => {
  t.mock.method(console, 'warn', () => {})
  await desktop.close()
  const refusing = join(folder, 'browser')
  const flags = `for flag; do shift; case $flag in --enable-features=*) ;; *) set -- "$@" "$flag" ;; esac; done`
  writeFileSync(refusing, `#!/bin/sh\n${flags}\nexec '${findBrowser()}' "$@"\n`, { mode: 0o700 })
  await start({ BRINDLEWICK_BROWSER: refusing })
  assert.equal(desktop.embedsWebTabs, false)
  const page = '[tab, brindleWick.rendererToken, brindleWick.apiOrigins.calls]'
  assert.deepEqual(await window.evaluate(page), [false, 'secret', 'http://127.0.0.1:1'])
})

/** A word of the text field that `openNote` shows, in a frame that isn't at the page's corner. */
const IN_NOTE = [50 + 20 + 25, 100 + 10 + 12] as const

/** A site with the person in a text field of a frame; the site's title is what was typed there. */
async function openNote(host: string): Promise<Guest> {
  const tab = await openSite('/')
  await tab.evaluate(`{
    const frame = document.createElement('iframe')
    frame.src = '${siteAddress().replace('127.0.0.1', host)}/note'
    frame.style.cssText = 'position: fixed; left: 50px; top: 100px; border: 0'
    document.body.append(frame)
    onmessage = ({ data }) => { document.title = data }
  }`)
  // For a moment, the browser sends clicks on a new frame to the page around it.
  await waitFor('the field has the focus', async () => {
    await tab.click(...IN_NOTE)
    return tab.evaluate(`document.title === 'focused'`)
  })
  // And one of another site takes them before we hear of them.
  await waitFor('the frame is heard', async () => {
    await tab.click(...IN_NOTE)
    await leaveTab(tab)
    return tab.focusField().catch(() => false)
  })
  return tab
}

async function leaveTab(tab: Guest) {
  await window.evaluate(`document.body.tabIndex = -1; document.body.focus()`)
  await until(tab, '!document.hasFocus()')
}

async function openSite(path: string): Promise<Guest> {
  const address = siteAddress() + path
  await window.evaluate(`told.length = 0; tab.go(${JSON.stringify(address)})`)
  await told('tab', 'address', address)
  // Only then is it certain that the last page is gone.
  await told('tab', 'loading', false)
  const [tab] = window.webTabs()
  // It may have been told of the empty page that a tab begins with.
  await until(tab, `location.href !== 'about:blank' && document.readyState === 'complete'`)
  return tab
}

/** What a page may do at the person's press, it does at once: a few seconds later it may no more. */
async function pressFor(tab: Guest, work: string) {
  await tab.evaluate(`addEventListener('click', () => { ${work} }, { once: true }); 0`)
  await tab.click(300, 300)
}

/** Waits until the test page was told of something. */
async function told(...event: unknown[]) {
  const wanted = JSON.stringify(JSON.stringify(event))
  await until(window, `told.some((event) => JSON.stringify(event) === ${wanted})`)
}

async function until(page: Pick<AppWindow, 'evaluate'>, condition: string) {
  await waitFor(condition, () => page.evaluate(condition))
}

/** Fails when it takes too long: whoever runs all tests must not wait for ever. */
async function waitFor(what: string, test: () => unknown) {
  const tooLate = wait(PATIENCE_MS, undefined, { ref: false }).then(() => {
    throw new Error(`Still not so: ${what}`)
  })
  // A page that hangs doesn't even answer.
  while (!(await Promise.race([test(), tooLate]))) await wait(10)
}

function portOf(server: Server) {
  return (server.address() as AddressInfo).port
}

function siteAddress() {
  return `http://127.0.0.1:${portOf(site)}`
}

test('the browser’s entry for menus stays in its folder, also where the path has a blank', () => {
  assert.equal(existsSync('profile'), false)
})
