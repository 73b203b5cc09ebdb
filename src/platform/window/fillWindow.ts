/** Takes over the window that the browser has opened, and joins it to the back end. */

import {
  CLOSE_WINDOW_CHANNEL,
  CONTEXT_MENU_CHANNEL,
  FOCUS_CHANNEL,
  MENU_CHOICE_CHANNEL,
  OPEN_LINK_CHANNEL,
  WEB_ATTACH_CHANNEL,
  WEB_ATTACH_POPUP_CHANNEL,
  WEB_HISTORY_STEPS_CHANNEL,
  WEB_HOLDS_TYPED_CHANNEL,
} from '../../bridge/channels.ts'
import type { ClickedPlace } from '../../bridge/contextMenu.ts'
import { type PageSetup, pageScript } from '../../bridge/pageScript.ts'
import { type AppWindow, BrowserWindow, WindowClosedError, type WindowPlace } from './appWindow.ts'
import { type BridgeHost, connectScript, type Push } from './bridgeHost.ts'
import type { Guest } from './guest.ts'
import { type ContextMenuParams, ContextMenus, type Menu, type PageContents } from './menus.ts'
import { type ConsoleMessage, reportConsole } from './pageConsole.ts'
import type { Theme } from './pageTheme.ts'
import type { Session } from './protocol.ts'
import type { Spelling } from './spelling.ts'
import { WebTabs } from './webTabs.ts'

/** A page whose process has ended. */
interface StoppedPage {
  isWebTab: boolean
  /** In the browser's words, such as "killed". */
  reason: string
  exitCode: number
  /** Shows the window's page anew, in place of the browser's notice. */
  reload(): Promise<unknown>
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
  /** What the person has chosen, as it is when a page is loaded. */
  theme(): Theme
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
    [WEB_HOLDS_TYPED_CHANNEL]: (id: number) => webTabs.guest(id)?.holdsTyped(),
    [WEB_HISTORY_STEPS_CHANNEL]: (id: number) => webTabs.guest(id)?.historySteps(),
  }
  place.connection.browser.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
    const isWebTab = webTabs.guests().some((guest) => guest.targetId === targetId)
    if (!isWebTab && targetId !== place.targetId) return
    if (!isWebTab) takeFocusOnceLoaded(session).catch(() => {}) // closed instead
    const reload = () => session.send('Page.reload')
    settings.onStopped?.({ isWebTab, reason: status, exitCode: errorCode, reload })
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

/** The browser's notice of a page that stopped has the focus, and keeps it when the page is back. */
async function takeFocusOnceLoaded(session: Session) {
  await session.next('Page.loadEventFired', () => true)
  await session.send('Page.bringToFront')
}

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
