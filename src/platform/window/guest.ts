/** One page inside the window: what the back end sees of a web tab, and what it can do to it. */

import { setTimeout as wait } from 'node:timers/promises'
import { RETURN_FOCUS_CHANNEL, WEB_STEP_EVENT } from '../../bridge/channels.ts'
import { holdsTyped } from '../../bridge/leavingPage.ts'
import type { HistorySteps, WebStep } from '../../bridge/types.ts'
import { type ScriptContext, sendTo } from './bridgeHost.ts'
import { Listeners } from './listeners.ts'
import type { EditCommand, PageContents } from './menus.ts'
import { pageContents } from './pageContents.ts'
import type { Session } from './protocol.ts'

export interface Guest extends PageContents {
  readonly id: number
  readonly isPopup: boolean
  /** The address that the tab showed when the application was closed; empty for a new one. */
  readonly restored: string
  address(): string
  title(): string
  isClosed(): boolean
  /** Gives the focus back to what had it in the page; whether typed text would go into a field there. */
  focusField(): Promise<boolean>
  /** Whether that field takes so many more characters: of more, it would keep the beginning. */
  hasRoomFor(length: number): Promise<boolean>
  /** Puts what is on the clipboard where `focusField` has led, or fails: then nothing comes later. */
  paste(): Promise<void>
  /** Whether the page would ask before it is left, since what was typed there would be lost. */
  holdsTyped(): Promise<boolean>
  historySteps(): Promise<HistorySteps>
  /** The person is asked first where the page holds what they typed. */
  step(step: WebStep): Promise<void>
  /** Who the browser says that it is, with the cookies for an address of the page's own site. */
  requestHeaders(address: string): Promise<Record<string, string>>
  on(event: GuestEvent, listener: () => void): () => void
  /** Runs an expression in the page, for tests. */
  evaluate(expression: string): Promise<unknown>
  /** Clicks into the page, for tests. */
  click(x: number, y: number, button?: 'left' | 'middle' | 'right'): Promise<void>
  /** Presses a key in the page, for tests. */
  press(key: string): Promise<void>
}

/** `navigated` is a new page, `moved` a new address of the same one, `loaded` its completed load. */
type GuestEvent = 'navigated' | 'moved' | 'loaded' | 'titled' | 'closed'

interface GuestPlace {
  id: number
  targetId: string
  isPopup: boolean
  restored: string
  session: Session
  evaluateInWindow(expression: string): Promise<unknown>
}

/** For so long after a press, the page may open a window. */
const PRESS_COUNTS_MS = 5000
/** A page that hangs, or waits for an answer of the person, answers nobody else. */
const ANSWER_LIMIT_MS = 3000

export class WebGuest implements Guest {
  readonly id: number
  readonly targetId: string
  readonly isPopup: boolean
  readonly restored: string
  readonly #session: Session
  readonly #evaluateInWindow: GuestPlace['evaluateInWindow']
  readonly #listeners = new Listeners<GuestEvent>()
  readonly #contents: PageContents
  #clicked: ScriptContext | null = null
  #pressed: ScriptContext | null = null
  /** In the page, or in the frame in it that has the focus. */
  #focused: ScriptContext | null = null
  #address = ''
  #title = ''
  #closed = false
  #lastPress = Number.NEGATIVE_INFINITY

  constructor({ id, targetId, isPopup, restored, session, evaluateInWindow }: GuestPlace) {
    this.id = id
    this.targetId = targetId
    this.isPopup = isPopup
    this.restored = restored
    this.#session = session
    this.#contents = pageContents(session, (channel, value) => {
      if (this.#clicked) sendTo(this.#clicked, { channel, value })
    })
    this.#evaluateInWindow = evaluateInWindow
  }

  follow() {
    const session = this.#session
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id !== this.targetId) return
      this.#clicked = null
      this.#noteAddress(frame.url + (frame.urlFragment ?? ''), 'navigated')
    })
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === this.targetId) this.#noteAddress(url, 'moved')
    })
    // "Back" must not lead to the empty page that the tab began with.
    const stop = session.on('Page.domContentEventFired', () => {
      if (this.#address === '') return
      stop()
      session.send('Page.resetNavigationHistory').catch(() => {})
    })
    session.on('Page.loadEventFired', () => this.#listeners.emit('loaded'))
    if (this.isPopup) this.#learnFirstAddress().catch(() => {}) // closed again at once
  }

  /** By the time that a popup can be followed, it already shows its first page. */
  async #learnFirstAddress() {
    const { frameTree } = await this.#session.send('Page.getFrameTree')
    this.#address ||= frameTree.frame.url
  }

  #noteAddress(address: string, event: GuestEvent) {
    this.#address = address
    this.#listeners.emit(event)
  }

  noteTitle(title: string) {
    if (title === this.#title) return
    this.#title = title
    this.#listeners.emit('titled')
  }

  notePress(frame: ScriptContext) {
    this.#lastPress = performance.now()
    this.#pressed = frame
  }

  /** Whether the person pressed something in the page a moment ago; each press counts once. */
  takePress(): boolean {
    const isRecent = performance.now() - this.#lastPress < PRESS_COUNTS_MS
    this.#lastPress = Number.NEGATIVE_INFINITY
    return isRecent
  }

  noteRightClick(frame: ScriptContext) {
    this.#clicked = frame
  }

  noteClosed() {
    this.#closed = true
    this.#listeners.emit('closed')
  }

  address() {
    return this.#address
  }

  title() {
    return this.#title
  }

  isClosed() {
    return this.#closed
  }

  on(event: GuestEvent, listener: () => void) {
    return this.#listeners.on(event, listener)
  }

  async edit(command: EditCommand) {
    await this.#contents.edit(command)
  }

  async replaceMisspelling(word: string) {
    await this.#contents.replaceMisspelling(word)
  }

  async returnFocus() {
    if (this.#clicked) await returnFocusTo(this.#clicked).catch(() => {}) // gone
  }

  async focusField() {
    await this.#askFrame('focus()')
    this.#focused = null
    const page = await this.#openWorld()
    this.#focused = page
    if (await runIn(page, focusTakesText, 0)) return true
    // The field may stand in a frame, to which the page doesn't pass the focus on.
    const frame = this.#pressed
    if (!frame) return false
    await returnFocusTo(frame)
    this.#focused = frame
    return runIn(frame, focusTakesText, 0)
  }

  async hasRoomFor(length: number) {
    return this.#focused !== null && runIn(this.#focused, focusTakesText, length)
  }

  /** In a world of its own, the page's scripts can't change an answer. */
  async #openWorld(): Promise<ScriptContext> {
    const world = { frameId: this.targetId, worldName: 'brindlewick-questions' }
    const { executionContextId } = await inTime(
      this.#session.send('Page.createIsolatedWorld', world),
    )
    return { session: this.#session, contextId: executionContextId }
  }

  async holdsTyped() {
    return runIn(await this.#openWorld(), holdsTyped)
  }

  async fillWindow(fills: boolean) {
    await this.#evaluateInWindow(`(${fillWindow})(${this.id}, ${fills})`)
  }

  async paste() {
    if (!this.#focused) throw new Error('Nothing in the page has the focus.')
    await runIn(this.#focused, refuseLatePaste, Date.now() + ANSWER_LIMIT_MS)
    // As by the person's own keys: text that is typed in takes a site seconds for some hundred lines.
    const keys = { type: 'rawKeyDown' as const, commands: ['pasteAndMatchStyle'] }
    // What the site has begun in time may take it a moment more.
    await inTime(this.#focused.session.send('Input.dispatchKeyEvent', keys), 2 * ANSWER_LIMIT_MS)
  }

  async historySteps() {
    const { currentIndex, entries } = await this.#session.send('Page.getNavigationHistory')
    return { canGoBack: currentIndex > 0, canGoForward: currentIndex < entries.length - 1 }
  }

  async step(step: WebStep) {
    const event = `new CustomEvent('${WEB_STEP_EVENT}', { detail: '${step}' })`
    await this.#askFrame(`dispatchEvent(${event})`)
  }

  /** Some things only the element that holds the page can do; asked of the page, they hit the window. */
  #askFrame(call: string): Promise<unknown> {
    const frame = `document.querySelector('controlledframe[data-web-contents="${this.id}"]')`
    return this.#evaluateInWindow(`${frame}?.${call}`)
  }

  async evaluate(expression: string) {
    const options = { userGesture: true, returnByValue: true }
    return (await this.#session.send('Runtime.evaluate', { expression, ...options })).result.value
  }

  async click(x: number, y: number, button: 'left' | 'middle' | 'right' = 'left') {
    for (const type of ['mousePressed', 'mouseReleased'] as const) {
      const event = { type, x, y, button, clickCount: 1 } as const
      await this.#session.send('Input.dispatchMouseEvent', event)
    }
  }

  async press(key: string) {
    for (const type of ['keyDown', 'keyUp'] as const) {
      await this.#session.send('Input.dispatchKeyEvent', { type, key })
    }
  }

  async requestHeaders(address: string) {
    const { userAgent } = await this.#session.send('Browser.getVersion')
    const headers = { 'User-Agent': userAgent }
    // On other sites, a page must not act in the person's name.
    if (URL.parse(address)?.origin !== URL.parse(this.#address)?.origin) return headers
    const { cookies } = await this.#session.send('Network.getCookies', { urls: [address] })
    const cookie = cookies.map(({ name, value }) => `${name}=${value}`).join('; ')
    return cookie ? { ...headers, Cookie: cookie } : headers
  }
}

function inTime<Answer>(answer: Promise<Answer>, limit = ANSWER_LIMIT_MS): Promise<Answer> {
  const tooLate = wait(limit, null, { ref: false }).then(() => {
    throw new Error('The page does not answer.')
  })
  return Promise.race([answer, tooLate])
}

async function returnFocusTo(frame: ScriptContext) {
  sendTo(frame, { channel: RETURN_FOCUS_CHANNEL })
  await runIn(frame, untilFocused)
}

/** Runs a function inside a web page or a frame; whether it answers `true`. */
async function runIn<Args extends unknown[]>(
  { session, contextId }: ScriptContext,
  question: (...args: Args) => unknown,
  ...args: Args
) {
  const expression = `(${question})(...${JSON.stringify(args)})`
  const options = { expression, contextId, awaitPromise: true }
  return (await inTime(session.send('Runtime.evaluate', options))).result.value === true
}

/** Runs inside the window's page. Above all else there, the page keeps its place, and so goes on. */
function fillWindow(id: number, fills: boolean) {
  const frame = document.querySelector<HTMLElement>(`controlledframe[data-web-contents="${id}"]`)
  if (!frame) return
  frame.popover = fills ? 'manual' : null
  if (fills) frame.showPopover()
}

/** Runs inside a web page or a frame: whether what has the focus there takes so many more characters. */
function focusTakesText(length: number): boolean {
  let focused = document.activeElement
  // A message box may be part of an element of the site's own making.
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement
  if (!focused || focused === document.body || focused === document.documentElement) return false
  if (focused instanceof HTMLElement && focused.isContentEditable) return true
  if (focused instanceof HTMLInputElement) {
    const type = (focused.getAttribute('type') ?? 'text').toLowerCase()
    if (!['text', 'search', 'url', 'email', 'tel'].includes(type)) return false
  } else if (!(focused instanceof HTMLTextAreaElement)) return false
  const { value, selectionStart, selectionEnd, maxLength } = focused
  const kept = value.length - ((selectionEnd ?? 0) - (selectionStart ?? 0))
  const hasRoom = length === 0 || maxLength < 0 || kept + length <= maxLength
  return hasRoom && !focused.readOnly && !focused.disabled
}

/**
 * Runs inside a web page or a frame. A page that stands still gets its keys later, when the person
 * has been told that it didn't work, and has perhaps pasted the text by hand.
 */
function refuseLatePaste(deadline: number) {
  const judge = (event: Event) => {
    forget()
    if (Date.now() <= deadline) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  const forget = () => window.removeEventListener('paste', judge, true)
  window.addEventListener('paste', judge, true)
  // Keys come before timers, also after a long stand.
  setTimeout(forget, deadline - Date.now())
}

/** Runs inside a web page or a frame. */
async function untilFocused() {
  for (let n = 0; n < 50 && !document.hasFocus(); n++) {
    await new Promise((resolve) => setTimeout(resolve, 10))
  }
}
