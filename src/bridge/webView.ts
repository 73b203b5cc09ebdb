/**
 * One web page inside the window's page, on the browser's <controlledframe>. No other file of the
 * interface knows that element. It stays where it was made until it is closed: moved or removed,
 * its page would start anew.
 */

import {
  hostLabel,
  isAllowedWebPermission,
  newWindowAction,
  WEB_PARTITION,
} from '../shared/web/webTabs.ts'
import { WEB_STEP_EVENT } from './channels.ts'
import { LEAVE_QUESTION } from './leavingPage.ts'
import type { BrindleWickApi, HistorySteps, InsertedText, WebStep } from './types.ts'

export interface WebViewListener {
  /** The page shows another address, also within the same page. */
  onAddress(url: string): void
  onLoading(loading: boolean): void
  onLooks(looks: { title: string; icon: string }): void
  /** The page could not be loaded, or stopped working; null once one is there again. */
  onFailure(kind: 'load' | 'crash' | null): void
  /** A page wants an address to open in a tab of its own. */
  onOpenTab(url: string): void
  /** A page wants a window of its own: show the view, and close it when the person does. */
  onPopup(popup: WebPopup): void
  /** The page closed itself. */
  onClosed(): void
  /** The page stands still until it is answered. */
  onQuestion(question: PageQuestion): void
  /** It was answered without the person. */
  onQuestionOver(question: PageQuestion): void
}

export interface PageQuestion {
  /** `leave`: what the person typed in the page would be lost. */
  kind: 'alert' | 'confirm' | 'prompt' | 'leave'
  site: string
  text: string
  /** Null: cancelled. */
  answer(text: string | null): void
}

export interface WebPopup {
  width: number
  height: number
  /** Makes the popup's view in the element where it is to stay. */
  show(place: HTMLElement, listener: WebViewListener): WebView
}

/** Whether this window can show web pages; an ordinary browser's can't. */
export function canShowWebPages(): boolean {
  return 'HTMLControlledFrameElement' in window && window.brindleWick !== undefined
}

export class WebView {
  /** The id by which the back end knows the page, once our rules hold in it. */
  readonly contentsId: Promise<number>
  /** Whether the person has done something in it. */
  wasUsed = false
  readonly #frame: ControlledFrame
  readonly #bridge: BrindleWickApi['web']
  readonly #stopListening: () => void
  readonly #listener: WebViewListener
  /** The dialogs over which the page stands still. */
  readonly #dialogs = new Set<PageQuestion>()
  /** How often it is being asked whether it may go. */
  #leaving = 0
  /** The last answer to whether it may go. */
  #lastAnswer: { mayLeave: boolean } | null = null
  #hasFailed = false
  #site = ''
  /** Begun since the person last did something in the page. */
  #downloads = 0

  /** An empty view, or one that shows a window which a page asked for. */
  constructor(place: HTMLElement, listener: WebViewListener, { popup, restored }: Origin = {}) {
    if (!window.brindleWick) throw new Error('This page has no window of its own.')
    this.#bridge = window.brindleWick.web
    this.#frame = document.createElement('controlledframe') as ControlledFrame
    this.#frame.setAttribute('partition', WEB_PARTITION)
    this.#frame.style.cssText =
      'display: block; width: 100%; height: 100%; margin: 0; border: 0; padding: 0; overflow: hidden'
    this.#listener = listener
    this.#follow(listener)

    const name = crypto.randomUUID()
    if (!popup) this.#frame.setAttribute('src', `about:blank#${name}`)
    place.append(this.#frame)
    popup?.attach(this.#frame)
    this.contentsId = popup ? popup.contentsId : this.#bridge.attach(name, restored)
    this.contentsId.then((id) => {
      this.#frame.dataset.webContents = String(id)
    }, console.error)
    const stopLooks = this.#bridge.onLooks(async ({ webContentsId, title, icon }) => {
      if (webContentsId === (await this.contentsId)) listener.onLooks({ title, icon })
    })
    const tellOfClick = () => setTimeout(() => this.#tellOfClick())
    window.addEventListener('blur', tellOfClick)
    const stopInput = this.#bridge.onInput(async (webContentsId) => {
      if (webContentsId !== (await this.contentsId)) return
      this.#downloads = 0
      this.wasUsed = true
    })
    this.#stopListening = () => {
      stopLooks()
      stopInput()
      window.removeEventListener('blur', tellOfClick)
    }
  }

  /** Whether the page may go: the person is asked where they would lose what they typed. */
  async mayLeave(): Promise<boolean> {
    const lastAnswer = this.#lastAnswer
    if (this.#hasFailed || !(await this.#holdsTyped())) return true
    // Who closes it twice has answered meanwhile.
    if (this.#lastAnswer && this.#lastAnswer !== lastAnswer) return this.#lastAnswer.mayLeave
    return new Promise((resolve) => {
      const answer = (text: string | null) => {
        this.#lastAnswer = { mayLeave: text !== null }
        resolve(text !== null)
      }
      this.#listener.onQuestion({ kind: 'leave', site: this.#site, text: '', answer })
    })
  }

  async #holdsTyped(): Promise<boolean> {
    this.#leaving += 1
    // As in any browser, a page that is being left asks nothing else: it would stand still, and
    // couldn't answer this.
    for (const question of this.#dialogs) {
      question.answer(null)
      this.#listener.onQuestionOver(question)
    }
    try {
      return await this.#bridge.holdsTyped(await this.contentsId)
    } catch {
      // Nobody knows what is in a page that doesn't answer.
      return this.wasUsed
    } finally {
      this.#leaving -= 1
    }
  }

  /** False: the person stays on the page. */
  async go(url: string): Promise<boolean> {
    if (!(await this.mayLeave())) return false
    this.#downloads = 0
    this.#frame.src = url
    return true
  }

  async back() {
    if (await this.mayLeave()) await this.#frame.back()
  }

  async forward() {
    if (await this.mayLeave()) await this.#frame.forward()
  }

  async historySteps(): Promise<HistorySteps> {
    return this.#bridge.historySteps(await this.contentsId)
  }

  async reload() {
    if (await this.mayLeave()) this.#frame.reload()
  }

  stop() {
    this.#frame.stop()
  }

  focus() {
    this.#frame.focus()
  }

  async insertText(text: string): Promise<InsertedText> {
    return this.#bridge.insertText(await this.contentsId, text)
  }

  async favicon(url: string): Promise<string | null> {
    return this.#bridge.favicon(await this.contentsId, url)
  }

  close() {
    this.#stopListening()
    this.#frame.remove()
  }

  /** Menus and the like close at a click beside them, and the window hears none in a web page. */
  #tellOfClick() {
    if (document.activeElement !== this.#frame) return
    for (const type of ['pointerdown', 'click']) {
      this.#frame.dispatchEvent(new PointerEvent(type, { bubbles: true }))
    }
  }

  #follow(listener: WebViewListener) {
    const frame = this.#frame
    const tellOfFailure = (kind: 'load' | 'crash' | null) => {
      this.#hasFailed = kind !== null
      listener.onFailure(kind)
    }
    const on = <E extends keyof FrameEvents>(name: E, react: (event: FrameEvents[E]) => void) => {
      frame.addEventListener(name, react as unknown as EventListener)
    }
    /** What comes next is the browser's own page about a failure, which it reloads by itself. */
    let hasFailed = false
    on('loadstart', ({ isTopLevel }) => {
      if (!isTopLevel) return
      hasFailed = false
      listener.onLoading(true)
    })
    on('loadstop', () => listener.onLoading(false))
    on('loadcommit', ({ isTopLevel, url }) => {
      if (!isTopLevel || url.startsWith('about:blank#')) return
      this.#site = hostLabel(url)
      this.#dialogs.clear()
      listener.onAddress(url)
      if (!hasFailed) tellOfFailure(null)
    })
    on('loadabort', ({ isTopLevel, code }) => {
      if (!isTopLevel || code === ERR_ABORTED) return
      hasFailed = true
      tellOfFailure('load')
    })
    // From the right-click menu.
    frame.addEventListener(WEB_STEP_EVENT, (event) => {
      this[(event as CustomEvent<WebStep>).detail]().catch(console.error)
    })
    on('exit', () => tellOfFailure('crash'))
    on('close', () => listener.onClosed())
    on('permissionrequest', ({ permission, request }) => {
      // Each download asks the person where to save it: a page may begin some, but not without end.
      const isAllowed =
        permission === 'download'
          ? ++this.#downloads <= MAX_DOWNLOADS
          : isAllowedWebPermission(permission)
      if (isAllowed) request.allow()
      else request.deny()
    })
    on('dialog', (event) => {
      // Not with the window's own boxes: a page that asks for ever would hold the whole window.
      event.preventDefault()
      const { messageType, messageText: text, dialog } = event
      if (this.#leaving > 0) return dialog.cancel()
      const isLeaving = messageType === 'confirm' && text === LEAVE_QUESTION
      const question: PageQuestion = {
        kind: isLeaving ? 'leave' : messageType,
        site: this.#site,
        text,
        answer: (given) => {
          this.#dialogs.delete(question)
          if (given === null) dialog.cancel()
          else dialog.ok(given)
        },
      }
      this.#dialogs.add(question)
      listener.onQuestion(question)
    })
    on('newwindow', (event) => {
      event.preventDefault()
      this.#answerNewWindow(event, listener).catch(console.error)
    })
  }

  async #answerNewWindow(event: FrameEvents['newwindow'], listener: WebViewListener) {
    // Each new window is taken over, kept or not: so the next one isn't mistaken for it.
    const contentsId = await this.#bridge.attachPopup(await this.contentsId)
    if (contentsId === null) {
      event.window.discard()
      return
    }
    const { targetUrl: url, initialWidth, initialHeight, windowOpenDisposition } = event
    const isWindow = contentsId > 0 && ['new_window', 'new_popup'].includes(windowOpenDisposition)
    const disposition = isWindow ? 'new-window' : windowOpenDisposition
    const action = newWindowAction({ url, disposition, features: '' })
    if (action.kind === 'popup') {
      const requested = {
        contentsId: Promise.resolve(contentsId),
        attach: (frame: HTMLElement) => event.window.attach(frame),
      }
      listener.onPopup({
        ...popupSize(initialWidth, initialHeight),
        show: (place, popupListener) => new WebView(place, popupListener, { popup: requested }),
      })
      return
    }
    event.window.discard()
    if (action.kind === 'tab') listener.onOpenTab(action.url)
    if (action.kind === 'external') window.open(action.url) // our window hands it to the system
  }
}

/** Whatever a page asks for, its popup stays of a usable size. */
function popupSize(width: number, height: number) {
  return { width: clampSize(width, 800, 320, 1200), height: clampSize(height, 600, 240, 900) }
}

function clampSize(wanted: number, usual: number, least: number, most: number) {
  return wanted > 0 ? Math.min(most, Math.max(least, Math.round(wanted))) : usual
}

const MAX_DOWNLOADS = 5

/** The code of a load that was broken off, as when the person follows another link meanwhile. */
const ERR_ABORTED = -3

interface Origin {
  popup?: RequestedPopup
  /** The address that the same tab showed when the application was closed. */
  restored?: string | undefined
}

interface RequestedPopup {
  contentsId: Promise<number>
  attach(frame: HTMLElement): void
}

interface ControlledFrame extends HTMLElement {
  src: string
  back(): Promise<void>
  forward(): Promise<void>
  reload(): void
  stop(): void
}

interface FrameEvents {
  loadstart: { isTopLevel: boolean }
  loadstop: object
  loadcommit: { isTopLevel: boolean; url: string }
  loadabort: { isTopLevel: boolean; code: number }
  exit: object
  close: object
  dialog: {
    messageType: 'alert' | 'confirm' | 'prompt'
    messageText: string
    dialog: { ok(answer: string): void; cancel(): void }
    preventDefault(): void
  }
  permissionrequest: { permission: string; request: { allow(): void; deny(): void } }
  newwindow: {
    targetUrl: string
    initialWidth: number
    initialHeight: number
    windowOpenDisposition: string
    window: { attach(frame: HTMLElement): void; discard(): void }
    preventDefault(): void
  }
}
