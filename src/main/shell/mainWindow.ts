/** The application's one window: what it may do, and who hears of what happens in it. */

import { DEEP_LINK_IPC_CHANNEL, WORD_LEARNED_CHANNEL } from '../../bridge/channels.ts'
import type { DeepLinkTarget } from '../../bridge/types.ts'
import { type AppWindow, WindowClosedError } from '../../platform/window/appWindow.ts'
import type { Desktop } from '../../platform/window/desktop.ts'
import type { WindowSettings } from '../../platform/window/fillWindow.ts'
import type { ConsoleMessage } from '../../platform/window/pageConsole.ts'
import type { Spelling } from '../../platform/window/spelling.ts'
import { DEFAULT_SETTINGS } from '../../shared/settings/defaults.ts'
import { logDiagnosticsEvent } from '../log/log.ts'
import { noteWindowCrash } from '../notices/windowNotices.ts'
import { getSettings } from '../storage/settings.ts'
import { setAppFocused } from '../sync/scheduler.ts'
import { buildWebContextMenu } from '../web/contextMenu.ts'
import { recordVisits } from '../web/recordVisits.ts'
import { buildContextMenu } from './contextMenu.ts'
import { findDeepLinkArg, parseDeepLink } from './deepLinks.ts'
import { openExternalLink } from './links.ts'

export interface MainWindowOptions
  extends Pick<WindowSettings, 'rendererToken' | 'apiPort' | 'secureApiPorts' | 'bridge'> {
  desktop: Pick<Desktop, 'openWindow' | 'hasCrashed'>
  spelling: Spelling
  /** The person closed it, or there is a problem and it can't be kept open. */
  onClosed(problem?: unknown): void
}

let mainWindow: AppWindow | null = null
/** How the window was opened; null before the first time. */
let openedWith: MainWindowOptions | null = null
let isOpening = false
/** An item to show once there is a window; a newer one takes its place. */
let pendingDeepLinkTarget: DeepLinkTarget | null = null

/** The window with its page loaded; null before that, and once it is closed. */
export function getMainWindow(): AppWindow | null {
  return mainWindow?.isClosed() ? null : mainWindow
}

export async function createWindow(options: MainWindowOptions) {
  const { desktop, ...settings } = options
  const dictionary = {
    async learn(word: string) {
      await settings.spelling.learn(word)
      mainWindow?.push(WORD_LEARNED_CHANNEL, word)
    },
  }
  isOpening = true
  try {
    const window = await desktop.openWindow({
      ...settings,
      // They would show the page's token, and with it the library, to whoever sits at the computer.
      developerTools: process.env.BRINDLEWICK_DEVTOOLS === '1',
      openLink: (address) => openExternalLink(address),
      theme: chosenTheme,
      contextMenu: (page, params) => buildContextMenu(page, params, dictionary),
      webContextMenu: (page, params) =>
        buildWebContextMenu(page, params, {
          usual: buildContextMenu(page, params, dictionary),
          copyText: async (text) => mainWindow?.copyText(text),
          openLink: (address) => openExternalLink(address),
        }),
      onWebTab: recordVisits,
      onConsole: logPageMessage,
      onStopped({ isWebTab, reason, exitCode, reload }) {
        const page = isWebTab ? 'A web tab' : 'The app window'
        logDiagnosticsEvent('error', 'app', `${page} stopped (${reason}, exit code ${exitCode})`)
        // The browser's own notice stays then, with its "Reload".
        if (isWebTab || pageStops.again()) return
        noteWindowCrash()
        reload().catch(() => {}) // the whole browser has stopped
      },
    })
    window.on('focus', () => setAppFocused(true))
    window.on('blur', () => setAppFocused(false))
    window.on('closed', () => void reopenAfterCrash(options))
    mainWindow = window
    openedWith = options
  } catch (error) {
    // It takes a window that is still loading along, too, and nobody has closed that.
    const hasCrashed = error instanceof WindowClosedError && (await desktop.hasCrashed())
    throw hasCrashed ? new Error(STOPS_BY_ITSELF) : error
  } finally {
    isOpening = false
  }
  if (pendingDeepLinkTarget) mainWindow.push(DEEP_LINK_IPC_CHANNEL, pendingDeepLinkTarget)
  pendingDeepLinkTarget = null
}

const STOPS_BY_ITSELF = 'The browser that draws its window stops by itself.'

/** What stops again and again isn't brought back for ever. */
class Stops {
  readonly #soonMs: number
  #last = Number.NEGATIVE_INFINITY

  constructor(soonMs: number) {
    this.#soonMs = soonMs
  }

  /** Notes one; gives whether the one before it was just now. */
  again(): boolean {
    const before = this.#last
    this.#last = performance.now()
    return this.#last - before < this.#soonMs
  }
}
const browserStops = new Stops(60_000)
/** Of the page alone, which is back in a moment. */
const pageStops = new Stops(5000)

/** A browser that crashes takes the window with it, which nobody has closed. */
async function reopenAfterCrash({ desktop, onClosed }: MainWindowOptions) {
  if (!(await desktop.hasCrashed())) return onClosed()
  try {
    if (browserStops.again()) throw new Error(STOPS_BY_ITSELF)
    noteWindowCrash()
    await showWindow()
  } catch (problem) {
    // Nor does it open while the person reads why.
    openedWith = null
    onClosed(problem)
  }
}

/** Follows a link to one of our items; any other text is ignored. */
export async function handleDeepLink(rawUrl: string) {
  const target = parseDeepLink(rawUrl)
  if (!target) return
  const window = getMainWindow()
  if (window) window.push(DEEP_LINK_IPC_CHANNEL, target)
  else pendingDeepLinkTarget = target
  await showWindow()
}

/** The program was started once more: the person wants its window, perhaps with an item in it. */
export async function handleSecondStart(args: readonly string[]) {
  const link = findDeepLinkArg(args)
  if (link) await handleDeepLink(link)
  else await showWindow()
}

/** Brings the window to the front, or opens it again on systems where closing it doesn't quit. */
async function showWindow() {
  const window = getMainWindow()
  if (window) await window.focus()
  else if (openedWith && !isOpening) await createWindow(openedWith)
}

/** Without a library, the page shows why, as the system likes it. */
function chosenTheme() {
  try {
    return getSettings().theme
  } catch {
    return DEFAULT_SETTINGS.theme
  }
}

function logPageMessage({ level, text, script, line }: ConsoleMessage) {
  const file = script?.split(/[/\\]/).at(-1)
  const place = file ? ` (${line === undefined ? file : `${file}:${line}`})` : ''
  logDiagnosticsEvent(level === 'error' ? 'error' : 'warn', 'page', text + place)
}
