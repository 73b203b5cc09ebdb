/** The application's one window, once its browser shows it. */

import { randomUUID } from 'node:crypto'
import { WEB_PARTITION } from '../../shared/web/webTabs.ts'
import type { Push } from './bridgeHost.ts'
import type { Guest } from './guest.ts'
import { Listeners } from './listeners.ts'
import type { EditCommand, PageContents } from './menus.ts'
import { pageContents } from './pageContents.ts'
import type { Connection, Session } from './protocol.ts'
import type { WebTabs } from './webTabs.ts'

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

export interface WindowPlace {
  connection: Connection
  targetId: string
  /** The page to show, and the address it was served from. */
  page: string
  servedFrom: string
  headless: boolean
}

/** The person closed the window before its page had loaded. */
export class WindowClosedError extends Error {}

/** The focus may only be passing from the window's page to a web tab in it. */
const FOCUS_PASSES_MS = 100

export class BrowserWindow implements AppWindow {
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
    void ended.then(() => this.#noteClosed())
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
    const { windowId, bounds } = await browser.send('Browser.getWindowForTarget', { targetId })
    // One that fills the screen would lose its size.
    if (bounds.windowState === 'minimized') {
      await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } })
    }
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
