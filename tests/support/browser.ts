/** One browser for all tests of a process, each with a page that knows nothing of the others. */

import {
  type Browser,
  type BrowserContext,
  type BrowserContextOptions,
  chromium,
  type Page,
} from 'playwright-core'
import { findBrowser } from '../../src/platform/window/findBrowser.js'
import { type PageServer, servePages } from '../../src/platform/window/pageServer.ts'
import type { Pages } from '../../src/platform/window/pages.ts'

/** Where the pages are found. The back end lets this origin in. */
export const ORIGIN = 'http://localhost:5173'

/** The next test begins sooner. */
const IDLE_MS = 1000

export interface TestPage {
  readonly page: Page
  /** Also closes what the page has opened. */
  close(): Promise<void>
}

interface Running {
  browser: Browser
  server: PageServer
}

interface Shared {
  readonly starting: Promise<Running>
  openPages: number
  /** What no test uses just now, by its options. */
  readonly free: Map<string, Place[]>
}

/** What a page of a test shares with later ones, but with none that is open at the same time. */
interface Place {
  readonly context: BrowserContext
  /** Keeps the process of the former pages, which has read the interface's code already. */
  readonly keeper: Page
}

const running = new Map<Pages, Shared>()

/** An empty page. The browser ends when the last one has been closed for a moment. */
export async function openPage(
  pages: Pages,
  options: BrowserContextOptions = {},
): Promise<TestPage> {
  const shared = running.get(pages) ?? { starting: start(pages), openPages: 0, free: new Map() }
  running.set(pages, shared)
  shared.openPages++
  const { browser } = await shared.starting
  const free = shared.free.getOrInsertComputed(JSON.stringify(options), () => [])
  const place = free.pop() ?? (await newPlace(browser, options))
  const page = await openBeside(place)
  await shrinkWindow(page)
  return {
    page,
    async close() {
      try {
        if (await clear(place)) free.push(place)
        else await place.context.close()
      } finally {
        shared.openPages--
        setTimeout(endWhenIdle, IDLE_MS, pages)
      }
    },
  }
}

async function newPlace(browser: Browser, options: BrowserContextOptions): Promise<Place> {
  const context = await browser.newContext(options)
  const keeper = await context.newPage()
  await keeper.goto(`${ORIGIN}/favicon.png`)
  return { context, keeper }
}

/** In a process that is there already. A page that the context opens by itself begins in a new one. */
async function openBeside({ context, keeper }: Place): Promise<Page> {
  const opening = context.waitForEvent('page')
  await keeper.evaluate(() => void window.open('about:blank'))
  const page = await opening
  await page.evaluate(() => {
    window.opener = null // as if nobody had opened it
  })
  return page
}

/** Leaves nothing of a test; gives false where that can't be. */
async function clear({ context, keeper }: Place): Promise<boolean> {
  for (const page of context.pages()) if (page !== keeper) await page.close()
  await context.clearCookies()
  return keeper.evaluate(() => {
    localStorage.clear()
    // A clock that a test has set would go on for all later pages.
    return String(setTimeout).includes('[native code]')
  })
}

/**
 * Nobody sees the window, but what is in sight there would be drawn. The page keeps its size, and
 * goes on as long as a little of it is in sight.
 */
async function shrinkWindow(page: Page) {
  const session = await page.context().newCDPSession(page)
  const { windowId } = await session.send('Browser.getWindowForTarget')
  await session.send('Browser.setWindowBounds', { windowId, bounds: { width: 1, height: 200 } })
  await session.detach()
}

async function start(pages: Pages): Promise<Running> {
  const server = await servePages(pages, 0)
  const { host } = new URL(server.address)
  try {
    const browser = await chromium.launch({
      executablePath: findBrowser() ?? undefined,
      args: [
        `--host-resolver-rules=MAP ${new URL(ORIGIN).host} ${host}`,
        // Each context has a window of its own, whose address bar would load two pages.
        '--disable-features=AimEnabled,WebUIOmniboxPopup,WebUIOmniboxAimPopup',
        // Pages are drawn as on a computer without a graphics card: to imitate one costs more than
        // all else in most tests. WebGL alone is imitated.
        '--disable-gpu',
        '--enable-unsafe-swiftshader',
        '--process-per-site',
      ],
    })
    return { browser, server }
  } catch (error) {
    server.close()
    throw error
  }
}

async function endWhenIdle(pages: Pages) {
  const shared = running.get(pages)
  if (!shared || shared.openPages > 0) return
  running.delete(pages)
  const { browser, server } = await shared.starting
  await browser.close()
  server.close()
}
