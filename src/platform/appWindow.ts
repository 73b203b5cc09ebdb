/** The application's one window, once its browser shows it. */

import { FOCUS_CHANNEL, OPEN_LINK_CHANNEL } from '../bridge/channels.ts'
import { type PageSetup, pageScript } from '../bridge/pageScript.ts'
import { type BridgeHost, connectScript, type Push } from './bridgeHost.ts'
import type { Connection, Session } from './protocol.ts'

export interface AppWindow {
  /** Where its page was served from: `http://127.0.0.1:PORT/`. */
  address(): string
  /** Brings it to the front, restored if it was minimised. */
  focus(): Promise<void>
  reload(): Promise<void>
  close(): Promise<void>
  isClosed(): boolean
  push(channel: string, value?: unknown): void
  /** Calls the listener at every such event; the answer stops it. `loaded` also follows a reload. */
  on(event: WindowEvent, listener: () => void): () => void
}

export type WindowEvent = 'focus' | 'blur' | 'loaded' | 'crashed' | 'closed'

export interface WindowSettings {
  /** The interface's token of this launch: the window's page gets it, and nobody else. */
  rendererToken: string
  apiPort: number
  /** The ports of the same API over TLS, one for calls and one for event streams. */
  secureApiPorts: { calls: number; streams: number }
  bridge: BridgeHost
  /** An address that the page wants to leave for or to open in a window of its own. */
  openLink(address: string): void
  onConsole?(message: ConsoleMessage): void
}

export interface ConsoleMessage {
  level: 'warning' | 'error'
  text: string
  /** The address of the script that wrote it, where known. */
  script?: string
  line?: number
}

export interface WindowPlace {
  connection: Connection
  targetId: string
  /** The page to show, and the address it was served from. */
  page: string
  servedFrom: string
}

/** Takes over a window that shows the empty start page, and loads the interface into it. */
export async function fillWindow(place: WindowPlace, settings: WindowSettings): Promise<AppWindow> {
  const session = await place.connection.attach(place.targetId)
  const window = new BrowserWindow(place, session)
  const secure = place.page.startsWith('isolated-app:')
  const { apiPort, secureApiPorts: ports, rendererToken, bridge } = settings
  const plain = `http://127.0.0.1:${apiPort}`
  const setup: PageSetup = {
    pageOrigin: new URL(place.page).href.replace(/\/$/, ''),
    rendererToken,
    apiPort,
    apiOrigins: secure
      ? { calls: `https://127.0.0.1:${ports.calls}`, streams: `https://127.0.0.1:${ports.streams}` }
      : { calls: plain, streams: plain },
  }
  const ownChannels = new Map<string, (value: unknown) => void>([
    [OPEN_LINK_CHANNEL, (address) => settings.openLink(String(address))],
    [FOCUS_CHANNEL, (focused) => window.emit(focused ? 'focus' : 'blur')],
  ])
  if (settings.onConsole) await reportConsole(session, settings.onConsole)
  window.pushToPage = await connectScript({
    session,
    script: pageScript(setup),
    async answer(channel, args) {
      const own = ownChannels.get(channel)
      return own ? own(args[0]) : bridge.answer(channel, args)
    },
  })
  await window.load(place.page)
  return window
}

class BrowserWindow implements AppWindow {
  pushToPage: Push = () => {}
  readonly #place: WindowPlace
  readonly #session: Session
  readonly #listeners = new Map<WindowEvent, Set<() => void>>()
  #closed = false

  constructor(place: WindowPlace, session: Session) {
    this.#place = place
    this.#session = session
    const { browser, ended } = place.connection
    const isThis = ({ targetId }: { targetId: string }) => targetId === place.targetId
    browser.on('Target.targetDestroyed', (event) => {
      if (isThis(event)) this.#noteClosed()
    })
    browser.on('Target.targetCrashed', (event) => {
      if (isThis(event)) this.emit('crashed')
    })
    ended.then(() => this.#noteClosed())
  }

  async load(page: string) {
    const session = this.#session
    await session.send('Page.setLifecycleEventsEnabled', { enabled: true })
    // The empty page's own "load" may come late, so only that of the new page counts.
    const loads = new Set<string>()
    let arrived = () => {}
    session.on('Page.lifecycleEvent', ({ name, loaderId, frameId }) => {
      if (name !== 'load' || frameId !== this.#place.targetId) return
      loads.add(loaderId)
      arrived()
    })
    const { loaderId, errorText } = await session.send('Page.navigate', { url: page })
    if (errorText) throw new Error(`The window's page could not be loaded: ${errorText}`)
    await new Promise<void>((resolve) => {
      arrived = () => {
        if (loads.has(loaderId ?? '')) resolve()
      }
      arrived()
    })
    // Nothing may lead back to the empty page.
    await session.send('Page.resetNavigationHistory')
    session.on('Page.loadEventFired', () => this.emit('loaded'))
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

  async reload() {
    await this.#session.send('Page.reload')
  }

  async close() {
    if (this.#closed) return
    const gone = new Promise<void>((resolve) => this.on('closed', resolve))
    await this.#place.connection.browser.send('Target.closeTarget', {
      targetId: this.#place.targetId,
    })
    await gone
  }

  isClosed() {
    return this.#closed
  }

  push(channel: string, value?: unknown) {
    this.pushToPage(channel, value)
  }

  on(event: WindowEvent, listener: () => void) {
    const listeners = this.#listeners.get(event) ?? new Set()
    this.#listeners.set(event, listeners.add(listener))
    return () => listeners.delete(listener)
  }

  emit(event: WindowEvent) {
    for (const listener of [...(this.#listeners.get(event) ?? [])]) listener()
  }

  #noteClosed() {
    if (this.#closed) return
    this.#closed = true
    this.emit('closed')
  }
}

async function reportConsole(session: Session, report: (message: ConsoleMessage) => void) {
  session.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
    if (type !== 'warning' && type !== 'error') return
    const text = args.map((arg) => String(arg.value ?? arg.description ?? arg.type)).join(' ')
    const caller = stackTrace?.callFrames[0]
    report({ level: type, text, script: caller?.url, line: caller && caller.lineNumber + 1 })
  })
  session.on('Runtime.exceptionThrown', ({ exceptionDetails: { exception, text, url, lineNumber } }) => {
    const message = exception?.description ?? text
    report({ level: 'error', text: message, script: url, line: lineNumber + 1 })
  })
  session.on('Log.entryAdded', ({ entry: { level, text, url, lineNumber } }) => {
    if (level === 'warning' || level === 'error') {
      report({ level, text, script: url, line: lineNumber === undefined ? undefined : lineNumber + 1 })
    }
  })
  await session.send('Log.enable')
}
