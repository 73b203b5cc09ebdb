/** One browser for all tests of a file, each with a context that knows nothing of the others. */

import {
  type Browser,
  type BrowserContext,
  type BrowserContextOptions,
  chromium,
} from 'playwright-core'
import { findBrowser } from '../../src/platform/window/browser.ts'
import { type PageServer, servePages } from '../../src/platform/window/pageServer.ts'
import type { Pages } from '../../src/platform/window/pages.ts'

/** Where a context finds its pages. The back end lets this origin in. */
export const ORIGIN = 'http://localhost:5173'

/** The next test of the file begins sooner. */
const IDLE_MS = 1000

interface Running {
  browser: Browser
  server: PageServer
}

const running = new Map<Pages, { starting: Promise<Running>; openContexts: number }>()

/** The browser ends when the last context has been closed for a moment. */
export async function openContext(
  pages: Pages,
  options: BrowserContextOptions,
): Promise<BrowserContext> {
  const shared = running.get(pages) ?? { starting: start(pages), openContexts: 0 }
  running.set(pages, shared)
  shared.openContexts++
  const { browser } = await shared.starting
  const context = await browser.newContext(options)
  context.once('close', () => {
    shared.openContexts--
    setTimeout(endWhenIdle, IDLE_MS, pages)
  })
  return context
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
  if (!shared || shared.openContexts > 0) return
  running.delete(pages)
  const { browser, server } = await shared.starting
  await browser.close()
  server.close()
}
