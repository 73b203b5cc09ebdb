/**
 * The application's place on the screen: one browser, the pages it shows and one window.
 * The window is an isolated web app, which may embed web tabs. Where the browser refuses
 * that, an ordinary application window shows the same pages without them.
 */

import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type AppWindow, fillWindow, type WindowSettings } from './appWindow.ts'
import { type Browser, startBrowser } from './browser.ts'
import { type ChooseDownloadPath, watchDownloads } from './downloads.ts'
import { type PageServer, START_PAGE, servePages } from './pageServer.ts'
import type { Connection } from './protocol.ts'
import { hasScreen } from './screen.ts'

export interface DesktopOptions {
  /** Where the browser keeps its things: sign-ins of web tabs, the interface's own storage. */
  profileFolder: string
  /** The built interface. */
  pagesFolder: string
  /** The fingerprint of the certificate with which the API answers the window. */
  trustedKey: string
  chooseDownloadPath: ChooseDownloadPath
  env?: NodeJS.ProcessEnv
}

export interface Desktop {
  /** The browser's name and version. */
  readonly browserVersion: string
  /** The origin that the window's page calls the API from. */
  readonly origin: string
  /** Whether the window can embed web tabs. */
  readonly embedsWebTabs: boolean
  /** True where there is no screen: the window exists, and nobody sees it. */
  readonly headless: boolean
  /** Opens the window, or opens it again after it was closed. */
  openWindow(settings: WindowSettings): Promise<AppWindow>
  /** Ends the browser with all its windows. */
  close(): Promise<void>
}

/** An isolated app is named by 32 bytes of our choice and three that say so, in base 32. */
const APP_ORIGIN = 'isolated-app://mjzgs3tenrsxo2ldnmwwc4dqnruwgylunfxw4llxnfxgi33xeeqqaaac'
const MANIFEST_ID = `${APP_ORIGIN}/`

export async function startDesktop(options: DesktopOptions): Promise<Desktop> {
  const portFile = join(options.profileFolder, 'page-port')
  const pages = await servePagesAgain(options.pagesFolder, readPort(portFile))
  try {
    const browser = await startBrowser({ ...options, kind: 'isolated' })
    const { product } = await browser.connection.browser.send('Browser.getVersion')
    const installed = await installApp(browser, pages, readPort(portFile) !== pages.port)
    writeFileSync(portFile, String(pages.port))
    if (installed) {
      await prepare(browser, options)
      return isolatedDesktop(browser, pages, product)
    }
    await browser.end()
    return plainDesktop(options, pages, product)
  } catch (error) {
    pages.close()
    throw error
  }
}

/**
 * The browser remembers the port from which it installed the app, and keeps what the page stores
 * by it: so each start takes the same one if it can.
 */
async function servePagesAgain(folder: string, port: number): Promise<PageServer> {
  try {
    return await servePages(folder, port)
  } catch (error) {
    if (port === 0) throw error
    return servePages(folder)
  }
}

function readPort(portFile: string): number {
  return existsSync(portFile) ? Number(readFileSync(portFile, 'utf8')) || 0 : 0
}

async function installApp({ connection }: Browser, pages: PageServer, hasMoved: boolean) {
  const { browser } = connection
  if (hasMoved) {
    // It would go on looking for its pages at the old port.
    await browser.send('PWA.uninstall', { manifestId: MANIFEST_ID }).catch(() => {})
  }
  try {
    await browser.send('PWA.install', {
      manifestId: MANIFEST_ID,
      installUrlOrBundleUrl: pages.address,
    })
    return true
  } catch (error) {
    const { message } = error as Error
    if (message.includes('already installed')) return true
    console.warn(`[window] This browser embeds no web tabs: ${message}`)
    return false
  }
}

async function prepare({ connection: { browser } }: Browser, options: DesktopOptions) {
  // The pages of web tabs may write to the clipboard; all else that asks is refused by a flag.
  await browser.send('Browser.setPermission', {
    permission: { name: 'clipboard-write' },
    setting: 'granted',
  })
  const folder = join(options.profileFolder, 'downloads')
  await watchDownloads(browser, folder, options.chooseDownloadPath)
}

function isolatedDesktop(browser: Browser, pages: PageServer, browserVersion: string): Desktop {
  const { connection, headless } = browser
  return {
    browserVersion,
    origin: APP_ORIGIN,
    embedsWebTabs: true,
    headless,
    async openWindow(settings) {
      await connection.browser.send('PWA.launch', { manifestId: MANIFEST_ID })
      const { targetId } = await connection.findTarget(({ type }) => type === 'app')
      const place = { connection, targetId, page: MANIFEST_ID, servedFrom: `${pages.address}/` }
      const window = await fillWindow(place, settings)
      closeOtherWindows(connection, window, settings)
      return window
    },
    async close() {
      await browser.end()
      pages.close()
    },
  }
}

/** Such a window only opens with its browser, so each one starts a browser of its own. */
function plainDesktop(options: DesktopOptions, pages: PageServer, browserVersion: string): Desktop {
  const startPage = pages.address + START_PAGE
  let browser: Browser | null = null
  return {
    browserVersion,
    origin: pages.address,
    embedsWebTabs: false,
    headless: !hasScreen(options.env),
    async openWindow(settings) {
      await browser?.end()
      browser = await startBrowser({ ...options, kind: 'plain', opens: startPage })
      const { connection } = browser
      await prepare(browser, options)
      const { targetId } = await connection.findTarget(({ url }) => url === startPage)
      const page = `${pages.address}/`
      const window = await fillWindow({ connection, targetId, page, servedFrom: page }, settings)
      closeOtherWindows(connection, window, settings)
      return window
    },
    async close() {
      await browser?.end()
      pages.close()
    },
  }
}

/** What the guards of the page let through would open in windows of the browser's own. */
function closeOtherWindows(
  { browser }: Connection,
  window: AppWindow,
  { developerTools }: WindowSettings,
) {
  const stop = browser.on('Target.targetCreated', ({ targetInfo: { type, url, targetId } }) => {
    if (type !== 'page' || (developerTools && url.startsWith('devtools:'))) return
    browser.send('Target.closeTarget', { targetId }).catch(() => {}) // gone already
  })
  window.on('closed', stop)
}
