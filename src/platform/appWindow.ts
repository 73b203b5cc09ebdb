/** The application's one window, once its browser shows it. */

import { randomUUID } from 'node:crypto'
import {
  CLOSE_WINDOW_CHANNEL,
  CONTEXT_MENU_CHANNEL,
  FOCUS_CHANNEL,
  MENU_CHOICE_CHANNEL,
  OPEN_LINK_CHANNEL,
  WEB_ATTACH_CHANNEL,
  WEB_ATTACH_POPUP_CHANNEL,
  WEB_HISTORY_STEPS_CHANNEL,
} from '../bridge/channels.ts'
import type { ClickedPlace } from '../bridge/contextMenu.ts'
import { type PageSetup, pageScript } from '../bridge/pageScript.ts'
import { WEB_PARTITION } from '../shared/web/webTabs.ts'
import { type BridgeHost, connectScript, type Push } from './bridgeHost.ts'
import type { Guest } from './guest.ts'
import { Listeners } from './listeners.ts'
import {
  type ContextMenuParams,
  ContextMenus,
  type EditCommand,
  type Menu,
  type PageContents,
} from './menus.ts'
import { type ConsoleMessage, reportConsole } from './pageConsole.ts'
import { pageContents } from './pageContents.ts'
import type { Connection, Session } from './protocol.ts'
import type { Spelling } from './spelling.ts'
import { WebTabs } from './webTabs.ts'

export interface AppWindow extends PageContents {
  /** Where its page was served from: `http://127.0.0.1:PORT/`. */
  address(): string
  /** Brings it to the front, restored if it was minimised. */
  focus(): Promise<void>
  hasFocus(): boolean
  close(): Promise<void>
  isClosed(): boolean
  push(channel: string, value?: unknown): void
  /** Calls the listener at every such event; the answer stops it. */
  on(event: WindowEvent, listener: () => void): () => void
  /** Puts a text on the system's clipboard. */
  copyText(text: string): Promise<void>
  /** An open web tab or popup; null when there is none with this id. */
  webTab(id: number): Guest | null
  webTabs(): Guest[]
  /** Signs the person out of every site, and forgets what the sites have stored. */
  clearWebData(): Promise<void>
  /** Runs an expression in the page, for tests; a promise is awaited. */
  evaluate(expression: string): Promise<unknown>
}

type WindowEvent = 'focus' | 'blur' | 'closed'

/** A page whose process has ended. */
export interface StoppedPage {
  isWebTab: boolean
  /** In the browser's words, such as "killed". */
  reason: string
  exitCode: number
}

export interface WindowSettings {
  /** The interface's token of this launch: the window's page gets it, and nobody else. */
  rendererToken: string
  apiPort: number
  /** The ports of the same API over TLS, one for calls and one for event streams. */
  secureApiPorts: { calls: number; streams: number }
  bridge: BridgeHost
  /**
   * An address to which a page wants to lead, or a window that it wants to open: from the window's
   * page every address but its own, from web tabs those that are no web pages, such as `mailto:`.
   */
  openLink(address: string): void
  spelling?: Spelling
  /** The right-click menus; without them, a right click does nothing. */
  contextMenu?(page: PageContents, params: ContextMenuParams): Menu
  webContextMenu?(guest: Guest, params: ContextMenuParams): Menu
  /** Hears of each web tab and popup before it shows a site. */
  onWebTab?(guest: Guest): void
  onConsole?(message: ConsoleMessage): void
  onStopped?(page: StoppedPage): void
  /** They show the interface's token to whoever sits at the computer. */
  developerTools?: boolean
}

interface WindowPlace {
  connection: Connection
  targetId: string
  /** The page to show, and the address it was served from. */
  page: string
  servedFrom: string
  headless: boolean
}

/** Takes over a window that shows the empty start page, and loads the interface into it. */
export async function fillWindow(place: WindowPlace, settings: WindowSettings): Promise<AppWindow> {
  const session = await place.connection.attach(place.targetId)
  const window = new BrowserWindow(place, session)
  const push: Push = (channel, value) => window.push(channel, value)
  const menus = new ContextMenus(push, settings.spelling)
  const onFocus = (focused: boolean) => window.noteFocus(focused)
  const webTabs = new WebTabs({
    connection: place.connection,
    settings,
    menus,
    onFocus,
    pushToWindow: push,
    evaluateInWindow: (expression) => window.evaluate(expression),
  })

  const ownAnswers: Record<string, (...args: never[]) => unknown> = {
    [OPEN_LINK_CHANNEL]: (address: string) => settings.openLink(address),
    [FOCUS_CHANNEL]: onFocus,
    [CLOSE_WINDOW_CHANNEL]: () => window.close(),
    [CONTEXT_MENU_CHANNEL]: (clicked: ClickedPlace) =>
      menus.open(clicked, (params) => settings.contextMenu?.(window, params) ?? []),
    [MENU_CHOICE_CHANNEL]: (index: number | null) => menus.choose(index),
    [WEB_ATTACH_CHANNEL]: (name: string, restored?: string) => webTabs.attach(name, restored),
    [WEB_ATTACH_POPUP_CHANNEL]: (openerId: number) => webTabs.attachPopup(openerId),
    [WEB_HISTORY_STEPS_CHANNEL]: (id: number) => webTabs.guest(id)?.historySteps(),
  }
  place.connection.browser.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
    const isWebTab = webTabs.guests().some((guest) => guest.targetId === targetId)
    if (!isWebTab && targetId !== place.targetId) return
    settings.onStopped?.({ isWebTab, reason: status, exitCode: errorCode })
  })
  answerDialogs(session, place.headless)
  if (settings.onConsole) await reportConsole(session, settings.onConsole)
  const setup = pageSetup(place.page, settings)
  const { push: pushToPage, ready } = connectScript({
    session,
    frameId: place.targetId,
    origin: setup.pageOrigin,
    script: pageScript(setup),
    async answer(channel, args) {
      const own = ownAnswers[channel]
      return own ? own(...(args as never[])) : settings.bridge.answer(channel, args)
    },
  })
  window.connect(pushToPage, webTabs)
  try {
    await ready
    await window.load(place.page)
  } catch (error) {
    throw window.isClosed() ? new WindowClosedError() : error
  }
  return window
}

/** The person closed the window before its page had loaded. */
export class WindowClosedError extends Error {}

/**
 * A page that won't close asks about its unsaved work itself, so the browser's box for that is
 * answered with "stay". Nobody sees any box of an unseen window, whose page would wait for ever.
 */
function answerDialogs(session: Session, headless: boolean) {
  session.on('Page.javascriptDialogOpening', ({ type }) => {
    if (type !== 'beforeunload' && !headless) return
    session.send('Page.handleJavaScriptDialog', { accept: false }).catch(() => {})
  })
}

function pageSetup(page: string, settings: WindowSettings): PageSetup {
  const { rendererToken, apiPort, secureApiPorts, developerTools = false } = settings
  const origin = (scheme: string, port: number) => `${scheme}://127.0.0.1:${port}`
  // An isolated app may not speak plain HTTP, and an ordinary page doesn't trust our certificate.
  const apiOrigins = page.startsWith('isolated-app:')
    ? {
        calls: origin('https', secureApiPorts.calls),
        streams: origin('https', secureApiPorts.streams),
      }
    : { calls: origin('http', apiPort), streams: origin('http', apiPort) }
  const pageOrigin = page.replace(/\/$/, '')
  return { pageOrigin, rendererToken, apiPort, apiOrigins, developerTools }
}

/** The focus may only be passing from the window's page to a web tab in it. */
const FOCUS_PASSES_MS = 100

class BrowserWindow implements AppWindow {
  readonly #place: WindowPlace
  readonly #session: Session
  readonly #listeners = new Listeners<WindowEvent>()
  #pushToPage: Push = () => {}
  #contents: PageContents
  #webTabs: WebTabs | null = null
  #closed = false
  #focused = false
  #losingFocus: NodeJS.Timeout | undefined

  constructor(place: WindowPlace, session: Session) {
    this.#place = place
    this.#session = session
    this.#contents = pageContents(session, (channel, value) => this.push(channel, value))
    const { browser, ended } = place.connection
    browser.on('Target.targetDestroyed', ({ targetId }) => {
      if (targetId === place.targetId) this.#noteClosed()
    })
    ended.then(() => this.#noteClosed())
  }

  connect(pushToPage: Push, webTabs: WebTabs) {
    this.#pushToPage = pushToPage
    this.#webTabs = webTabs
  }

  async load(page: string) {
    const session = this.#session
    await session.send('Page.setLifecycleEventsEnabled', { enabled: true })
    // The empty page's own "load" may come late, so only that of the new page counts.
    const loaded = new Set<string>()
    let arrived = () => {}
    const stop = session.on('Page.lifecycleEvent', ({ name, loaderId, frameId }) => {
      if (name !== 'load' || frameId !== this.#place.targetId) return
      loaded.add(loaderId)
      arrived()
    })
    const { loaderId = '', errorText } = await session.send('Page.navigate', { url: page })
    if (errorText) throw new Error(`The window's page could not be loaded: ${errorText}`)
    await new Promise<void>((resolve, reject) => {
      this.on('closed', () => reject(new WindowClosedError()))
      arrived = () => {
        if (loaded.has(loaderId)) resolve()
      }
      arrived()
    })
    stop()
    // Nothing may lead back to the empty page.
    await session.send('Page.resetNavigationHistory')
  }

  noteFocus(focused: boolean) {
    clearTimeout(this.#losingFocus)
    if (focused === this.#focused) return
    const change = () => {
      this.#focused = focused
      this.#listeners.emit(focused ? 'focus' : 'blur')
    }
    if (focused) change()
    else this.#losingFocus = setTimeout(change, FOCUS_PASSES_MS)
  }

  #noteClosed() {
    if (this.#closed) return
    this.noteFocus(false)
    this.#closed = true
    this.#listeners.emit('closed')
  }

  address() {
    return this.#place.servedFrom
  }

  async focus() {
    const { browser } = this.#place.connection
    const { targetId } = this.#place
    const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId })
    await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } })
    await browser.send('Target.activateTarget', { targetId })
  }

  hasFocus() {
    return this.#focused
  }

  async close() {
    if (this.#closed) return
    const gone = new Promise<void>((resolve) => this.on('closed', resolve))
    const { targetId, connection } = this.#place
    await connection.browser.send('Target.closeTarget', { targetId })
    await gone
  }

  isClosed() {
    return this.#closed
  }

  push(channel: string, value?: unknown) {
    this.#pushToPage(channel, value)
  }

  on(event: WindowEvent, listener: () => void) {
    return this.#listeners.on(event, listener)
  }

  edit(command: EditCommand) {
    return this.#contents.edit(command)
  }

  replaceMisspelling(word: string) {
    return this.#contents.replaceMisspelling(word)
  }

  async copyText(text: string) {
    const isCopied = await this.evaluate(`(${copyText})(${JSON.stringify(text)})`)
    if (!isCopied) throw new Error('The clipboard took no text.')
  }

  webTab(id: number) {
    return this.#webTabs?.guest(id) ?? null
  }

  webTabs() {
    return this.#webTabs?.guests() ?? []
  }

  async clearWebData() {
    if (!(await this.evaluate(`'HTMLControlledFrameElement' in window`))) return
    const address = `about:blank#${randomUUID()}`
    await this.evaluate(`(${clearWebData})('${WEB_PARTITION}', '${address}')`)
    const { connection } = this.#place
    const { targetId } = await connection.findTarget(({ url }) => url === address)
    const session = await connection.attach(targetId)
    // What sites keep to work offline, the page can't clear. No origin stands for all of them.
    const offline = { origin: '', storageTypes: 'cache_storage,service_workers' }
    await session.send('Storage.clearDataForOrigin', offline)
    await this.evaluate(`document.querySelector('[src="${address}"]').remove()`)
  }

  async evaluate(expression: string) {
    const options = { awaitPromise: true, userGesture: true, returnByValue: true }
    const answer = await this.#session.send('Runtime.evaluate', { expression, ...options })
    const problem = answer.exceptionDetails
    if (problem) throw new Error(problem.exception?.description ?? problem.text)
    return answer.result.value
  }
}

/**
 * Runs inside the window's page. The newer functions for the clipboard refuse while the focus is
 * in a web tab, and keys would copy there; this old one never does.
 */
function copyText(text: string): boolean {
  const answer = (event: Event) => {
    event.preventDefault()
    event.stopImmediatePropagation()
    if (event instanceof ClipboardEvent) event.clipboardData?.setData('text/plain', text)
  }
  // Unless the first is answered, only a selection can be copied.
  const types = ['beforecopy', 'copy']
  for (const type of types) window.addEventListener(type, answer, true)
  const isCopied = document.execCommand('copy')
  for (const type of types) window.removeEventListener(type, answer, true)
  return isCopied
}

/** Runs inside the window's page: only a page of the partition can clear it. */
async function clearWebData(partition: string, address: string) {
  const frame = document.createElement('controlledframe') as HTMLElement & {
    clearData(options: { since: number }, kinds: Record<string, boolean>): Promise<void>
  }
  frame.setAttribute('partition', partition)
  frame.setAttribute('src', address)
  frame.style.display = 'none'
  const loaded = new Promise((resolve) => frame.addEventListener('loadstop', resolve))
  document.body.append(frame)
  await loaded
  const kinds = [
    'appcache',
    'cache',
    'cookies',
    'fileSystems',
    'indexedDB',
    'localStorage',
    'webSQL',
  ]
  await frame.clearData({ since: 0 }, Object.fromEntries(kinds.map((kind) => [kind, true])))
}
