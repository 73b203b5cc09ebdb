/**
 * The application's place on the screen: one browser, the pages it shows and one window.
 * The window is an isolated web app, which may embed web tabs. Where the browser refuses
 * that, an ordinary application window shows the same pages without them.
 */

import { randomInt } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { hasScreen } from '../screen.ts'
import type { AppWindow } from './appWindow.ts'
import { type Browser, startBrowser } from './browser.ts'
import { type DownloadOptions, watchDownloads } from './downloads.ts'
import { fillWindow, type WindowSettings } from './fillWindow.ts'
import { type PageServer, START_PAGE, servePages } from './pageServer.ts'
import { type Pages, readPages } from './pages.ts'
import type { Connection, TargetInfo } from './protocol.ts'

interface DesktopOptions extends DownloadOptions {
  /** Where the browser keeps its things: sign-ins of web tabs, the interface's own storage. */
  profileFolder: string
  /** The built interface. */
  pagesFolder: string
  /** The fingerprint of the certificate with which the API answers the window. */
  trustedKey: string
  ownWordsFile?: string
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
  /**
   * Another program has the port that the usual profile needs, so this run goes without its
   * sign-ins; null as a rule.
   */
  readonly takenPort: number | null
  /** Opens the window, or opens it again after it was closed or its browser crashed. */
  openWindow(settings: WindowSettings): Promise<AppWindow>
  /** Whether the browser has ended by itself, and the window with it. */
  hasCrashed(): Promise<boolean>
  /** Ends the browser with all its windows. */
  close(): Promise<void>
}

/** An isolated app is named by 32 bytes of our choice and three that say so, in base 32. */
const APP_ORIGIN = 'isolated-app://mjzgs3tenrsxo2ldnmwwc4dqnruwgylunfxw4llxnfxgi33xeeqqaaac'
const MANIFEST_ID = `${APP_ORIGIN}/`

export async function startDesktop(options: DesktopOptions): Promise<Desktop> {
  const { pages, profileFolder, takenPort } = await openProfile(options)
  const place = { ...options, profileFolder }
  try {
    const browser = await startBrowserForApp(place)
    if (await installApp(browser, pages)) {
      const downloadsSaved = await prepare(browser, place)
      return { ...isolatedDesktop(place, pages, browser, downloadsSaved), takenPort }
    }
    await browser.end()
    return { ...plainDesktop(place, pages, browser.version), takenPort }
  } catch (error) {
    pages.close()
    throw error
  }
}

const PORT_FILE = 'page-port'
const PORT_TAKEN_MS = 3000

/**
 * The browser keeps the app, and all that its page and its web tabs store, by the port that the
 * app was installed from: so each start serves the pages there. While another program has that
 * port, another profile stands in, and the usual one stays as it is.
 */
async function openProfile({ pagesFolder, profileFolder }: DesktopOptions) {
  const content = readPages(pagesFolder)
  let takenPort: number | null = null
  for (let number = 1; ; number++) {
    const folder = number === 1 ? profileFolder : `${profileFolder}-${number}`
    const port = rememberedPort(folder)
    if (port === null) {
      return { pages: await beginProfile(folder, content), profileFolder: folder, takenPort }
    }
    // Whoever has the port of the usual profile may be about to end.
    const pages = await serveAt(port, content, number === 1 ? PORT_TAKEN_MS : 0)
    if (pages) return { pages, profileFolder: folder, takenPort }
    takenPort ??= port
  }
}

function rememberedPort(profileFolder: string): number | null {
  const file = join(profileFolder, PORT_FILE)
  return (existsSync(file) && Number(readFileSync(file, 'utf8'))) || null
}

async function beginProfile(folder: string, content: Pages): Promise<PageServer> {
  for (let tries = 0; tries < 20; tries++) {
    // Not among the ports that systems lend to any program for a moment.
    const port = randomInt(20_000, 30_000)
    const pages = await serveAt(port, content, 0)
    if (!pages) continue
    rmSync(folder, { recursive: true, force: true })
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    writeFileSync(join(folder, PORT_FILE), String(port), { flush: true })
    return pages
  }
  throw new Error('Brindlewick found no free port for its window.')
}

/** Null when another program has the port, and keeps it for so long. */
async function serveAt(port: number, content: Pages, patienceMs: number) {
  for (const deadline = Date.now() + patienceMs; ; await wait(100)) {
    try {
      return await servePages(content, port)
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException
      if (!['EADDRINUSE', 'EACCES'].includes(code)) throw error
      if (Date.now() >= deadline) return null
    }
  }
}

const APP_ANSWER_MS = 10_000

/**
 * The person can remove our app by the menu in its title bar. The browser's next start then clears
 * up after it and never answers about apps; the one after that is as good as new.
 */
async function startBrowserForApp(options: DesktopOptions): Promise<Browser> {
  const browser = await startBrowser({ ...options, kind: 'isolated' })
  const question = { manifestId: MANIFEST_ID }
  const answers = browser.connection.browser.send('PWA.getOsAppState', question).then(
    () => true,
    () => true, // it doesn't know the app yet
  )
  const answersInTime = await Promise.race([answers, wait(APP_ANSWER_MS, false, { ref: false })])
  if (answersInTime) return browser
  await browser.end()
  return startBrowser({ ...options, kind: 'isolated' })
}

/** False when this browser refuses isolated apps, perhaps since its last update. */
async function installApp({ connection }: Browser, { address }: PageServer): Promise<boolean> {
  try {
    const app = { manifestId: MANIFEST_ID, installUrlOrBundleUrl: address }
    await connection.browser.send('PWA.install', app)
    return true
  } catch (error) {
    const { message } = error as Error
    if (message.includes('already installed')) return true
    console.warn(`[window] This browser embeds no web tabs: ${message}`)
    return false
  }
}

/** The answer waits for downloads that are being saved. */
async function prepare({ connection: { browser } }: Browser, options: DesktopOptions) {
  // The pages of web tabs may write to the clipboard; all else that asks is refused by a flag.
  await browser.send('Browser.setPermission', {
    permission: { name: 'clipboard-write' },
    setting: 'granted',
  })
  const folder = join(options.profileFolder, 'downloads')
  return watchDownloads(browser, folder, options)
}

function isolatedDesktop(
  options: DesktopOptions,
  pages: PageServer,
  browser: Browser,
  downloadsSaved: () => Promise<unknown>,
): Omit<Desktop, 'takenPort'> {
  const { headless, version } = browser
  return {
    browserVersion: version,
    origin: APP_ORIGIN,
    embedsWebTabs: true,
    headless,
    async openWindow(settings) {
      if (!browser.connection.isOpen) {
        browser = await startBrowserForApp(options)
        await installApp(browser, pages)
        downloadsSaved = await prepare(browser, options)
      }
      const { connection } = browser
      pages.theme = settings.theme
      const closeTools = keepToolsClosed(connection, settings)
      await connection.browser.send('PWA.launch', { manifestId: MANIFEST_ID })
      const { targetId } = await connection.findTarget(({ type }) => type === 'app')
      await closeTools()
      const servedFrom = `${pages.address}/`
      const place = { connection, targetId, page: MANIFEST_ID, servedFrom, headless }
      const window = await fillWindow(place, settings)
      closeOtherWindows(connection, window)
      return window
    },
    hasCrashed: () => browser.hasCrashed(),
    async close() {
      await browser.end()
      await downloadsSaved()
      pages.close()
    },
  }
}

/** Such a window only opens with its browser, so each one starts a browser of its own. */
function plainDesktop(
  options: DesktopOptions,
  pages: PageServer,
  browserVersion: string,
): Omit<Desktop, 'takenPort'> {
  const startPage = pages.address + START_PAGE
  const headless = !hasScreen(options.env)
  let browser: Browser | null = null
  let downloadsSaved: () => Promise<unknown> = async () => {}
  return {
    browserVersion,
    origin: pages.address,
    embedsWebTabs: false,
    headless,
    async openWindow(settings) {
      await browser?.end()
      pages.theme = settings.theme
      browser = await startBrowser({ ...options, kind: 'plain', opens: startPage })
      const { connection } = browser
      const closeTools = keepToolsClosed(connection, settings)
      downloadsSaved = await prepare(browser, options)
      const { targetId } = await connection.findTarget(({ url }) => url === startPage)
      await closeTools()
      const page = `${pages.address}/`
      const place = { connection, targetId, page, servedFrom: page, headless }
      const window = await fillWindow(place, settings)
      closeOtherWindows(connection, window)
      return window
    },
    hasCrashed: async () => (await browser?.hasCrashed()) ?? false,
    async close() {
      await browser?.end()
      await downloadsSaved()
      pages.close()
    },
  }
}

const TOOLS_CLOSE_MS = 3000

/** The connections whose developer tools are kept closed. */
const toolless = new WeakSet<Connection>()

/**
 * They show the library, also behind the lock screen. Their keys work where no page hears them: while the
 * window is still empty, and in its title bar. So this begins before there is a window; the answer closes
 * those that are open, and is awaited before its page gets the interface's token.
 */
function keepToolsClosed(
  connection: Connection,
  { developerTools }: WindowSettings,
): () => Promise<void> {
  if (developerTools) return async () => {}
  const { browser } = connection
  const close = async ({ url, targetId }: TargetInfo) => {
    if (url.startsWith('devtools:')) await closeTarget(connection, targetId)
  }
  if (!toolless.has(connection)) {
    toolless.add(connection)
    browser.on('Target.targetCreated', ({ targetInfo }) => void close(targetInfo))
    // The browser may tell of a page before it knows its address.
    browser.on('Target.targetInfoChanged', ({ targetInfo }) => void close(targetInfo))
  }
  return async () => {
    // A window that closes is there for a moment more.
    for (const deadline = Date.now() + TOOLS_CLOSE_MS; Date.now() < deadline; await wait(10)) {
      const { targetInfos } = await browser.send('Target.getTargets')
      if (!targetInfos.some(({ url }) => url.startsWith('devtools:'))) return
      await Promise.all(targetInfos.map(close))
    }
  }
}

/** What the guards of the page let through would open in windows of the browser's own. */
function closeOtherWindows(connection: Connection, window: AppWindow) {
  const stop = connection.browser.on('Target.targetCreated', ({ targetInfo }) => {
    const { type, url, targetId } = targetInfo
    if (type === 'page' && !url.startsWith('devtools:')) void closeTarget(connection, targetId)
  })
  window.on('closed', stop)
}

async function closeTarget({ browser }: Connection, targetId: string) {
  await browser.send('Target.closeTarget', { targetId }).catch(() => {}) // gone already
}
