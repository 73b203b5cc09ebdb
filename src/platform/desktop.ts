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
    if (await installApp(browser, pages, portFile)) {
      await prepare(browser, options)
      return isolatedDesktop(browser, pages)
    }
    await browser.end()
    return plainDesktop(options, pages)
  } catch (error) {
    pages.close()
    throw error
  }
}

/** The browser keeps the port of its installed app, so each start takes the same one if it can. */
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

async function installApp({ connection }: Browser, pages: PageServer, portFile: string) {
  const { browser } = connection
  if (readPort(portFile) !== pages.port) {
    // An app that was installed from another port would look for its pages there.
    await browser.send('PWA.uninstall', { manifestId: MANIFEST_ID }).catch(() => {})
  }
  try {
    await browser.send('PWA.install', {
      manifestId: MANIFEST_ID,
      installUrlOrBundleUrl: pages.address,
    })
  } catch (error) {
    if (!String(error).includes('already installed')) {
      console.warn('[window] This browser embeds no web tabs:', error)
      return false
    }
  }
  writeFileSync(portFile, String(pages.port))
  return true
}

async function prepare({ connection: { browser } }: Browser, options: DesktopOptions) {
  await browser.send('Target.setDiscoverTargets', { discover: true })
  // The pages of web tabs may write to the clipboard; all else that asks is refused by a flag.
  await browser.send('Browser.setPermission', {
    permission: { name: 'clipboard-write' },
    setting: 'granted',
  })
  const folder = join(options.profileFolder, 'downloads')
  await watchDownloads(browser, folder, options.chooseDownloadPath)
}

function isolatedDesktop(browser: Browser, pages: PageServer): Desktop {
  const { connection, headless } = browser
  return {
    origin: APP_ORIGIN,
    embedsWebTabs: true,
    headless,
    async openWindow(settings) {
      const opened = connection.browser.next(
        'Target.targetInfoChanged',
        ({ targetInfo }) => targetInfo.type === 'app',
      )
      await connection.browser.send('PWA.launch', { manifestId: MANIFEST_ID })
      const { targetId } = (await opened).targetInfo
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
function plainDesktop(options: DesktopOptions, pages: PageServer): Desktop {
  const startPage = pages.address + START_PAGE
  let browser: Browser | null = null
  return {
    origin: pages.address,
    embedsWebTabs: false,
    headless: false,
    async openWindow(settings) {
      await browser?.end()
      browser = await startBrowser({ ...options, kind: 'plain', opens: startPage })
      const { connection } = browser
      const opened = connection.browser.next(
        'Target.targetCreated',
        ({ targetInfo }) => targetInfo.url === startPage,
      )
      await prepare(browser, options)
      const { targetId } = (await opened).targetInfo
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
