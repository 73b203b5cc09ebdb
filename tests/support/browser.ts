/** One browser for all tests of a file, each with a context that knows nothing of the others. */

import {
  type Browser,
  type BrowserContext,
  type BrowserContextOptions,
  chromium,
} from 'playwright-core'
import { findBrowser } from '../../src/platform/window/browser.ts'

/** The next test of the file begins sooner. */
const IDLE_MS = 300

let browser: Promise<Browser> | null = null
let openContexts = 0

/** The browser ends when the last context has been closed for a moment. */
export async function openContext(options: BrowserContextOptions): Promise<BrowserContext> {
  browser ??= chromium.launch({
    executablePath: findBrowser() ?? undefined,
    args: [
      // To the browser, a page without a server is one from far away.
      '--disable-features=LocalNetworkAccessChecks',
      // Pages are drawn as on a computer without a graphics card: to imitate one costs more than
      // all else in most tests. WebGL alone is imitated.
      '--disable-gpu',
      '--enable-unsafe-swiftshader',
    ],
  })
  openContexts++
  const context = await (await browser).newContext(options)
  context.once('close', () => {
    openContexts--
    setTimeout(endWhenIdle, IDLE_MS)
  })
  return context
}

async function endWhenIdle() {
  if (openContexts > 0 || !browser) return
  const ending = browser
  browser = null
  await (await ending).close()
}
