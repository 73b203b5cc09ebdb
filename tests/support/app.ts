/** The whole application as a person sees it: the built interface in a page, and a back end of its own. */

import type { BrowserContextOptions, Page } from 'playwright-core'
import { buildInterface } from '../../scripts/build.js'
import type { BrindleWickApi, DeepLinkTarget, UpdateState } from '../../src/bridge/types.ts'
import { newFolderIn } from '../../src/main/ownFolders.ts'
import { type Pages, readPages } from '../../src/platform/window/pages.ts'
import { type BackEnd, type BackEndOptions, startBackEnd } from './backEnd.ts'
import { ORIGIN, openPage } from './browser.ts'
import { PATIENCE_MS } from './patience.ts'

/** Built when the first test of a process needs it; the others of that process use the same. */
let builtPages: Promise<Pages> | undefined

export interface AppOptions extends BackEndOptions {
  /** Another build than the application's own, from `buildPage`. */
  pages?: Pages
  page?: BrowserContextOptions
  /** The application greets a person who has never seen it. */
  isFirstRun?: boolean
  /** Runs before the page opens, to fill the library. */
  prepare?: (backEnd: BackEnd) => Promise<unknown>
}

export interface App {
  readonly page: Page
  readonly backEnd: BackEnd
  /** What a person answers the system's dialogs, and what they have saved there. */
  readonly dialogs: { folders: string[]; saved: { name: string; contents: string }[] }
  /** What the system tells the window. */
  readonly tell: {
    deepLink(target: DeepLinkTarget): Promise<void>
    settingsSynced(): Promise<void>
    updateState(state: UpdateState): Promise<void>
  }
}

/** Opens the application; it ends with the test, which fails when the page reported an error. */
export async function openApp(
  t: { after(end: () => Promise<void>): void },
  {
    pages: otherPages,
    page: pageOptions,
    isFirstRun = false,
    prepare,
    ...options
  }: AppOptions = {},
): Promise<App> {
  if (!otherPages) builtPages ??= buildInterface().then(readPages)
  const pages = otherPages ?? (await builtPages!)
  const errors: Error[] = []
  const starting = startBackEnd(options)
  const opening = openPage(pages, { viewport: { width: 1200, height: 800 }, ...pageOptions })
  t.after(async () => {
    // Where one of them didn't start, the other would keep the process running for ever.
    await Promise.allSettled([
      opening.then((opened) => opened.close()),
      starting.then((backEnd) => backEnd.stop()),
    ])
    if (errors.length > 0) throw new AggregateError(errors, 'The page reported errors')
  })
  const [backEnd, { page }] = await Promise.all([starting, opening])
  if (!isFirstRun) await answerFirstQuestions(backEnd)
  await prepare?.(backEnd)

  await page.addInitScript(standInForBridge, {
    rendererToken: backEnd.tokens.renderer,
    apiPort: backEnd.port,
  })
  await page.exposeBinding('closePage', ({ page }) => page.close())
  const dialogs: App['dialogs'] = { folders: [], saved: [] }
  await page.exposeBinding('pickFolder', (_, _title: string, makes?: string) => {
    const place = dialogs.folders.shift()
    return place && makes ? newFolderIn(place, makes) : (place ?? null)
  })
  await page.exposeBinding('saveFile', (_, _title: string, name: string, contents: string) => {
    dialogs.saved.push({ name, contents })
    return { path: name }
  })
  page.setDefaultTimeout(PATIENCE_MS)
  const route = page.route.bind(page)
  page.route = async (...args) => {
    const ended = await route(...args)
    await untilRouted(page, route)
    return ended
  }
  page.on('pageerror', (error) => errors.push(error))
  await page.goto(ORIGIN)
  // A key that is pressed before would go nowhere.
  await page.waitForFunction(() => document.getElementById('root')?.textContent)

  const tell = (event: string) => async (detail?: unknown) => {
    // Before, nobody would hear it.
    await page.waitForFunction((event) => (window as Listening).heardEvents?.has(event), event)
    await page.evaluate(
      ([name, detail]) => void window.dispatchEvent(new CustomEvent(name as string, { detail })),
      [`test:${event}`, detail],
    )
  }
  return {
    page,
    backEnd,
    dialogs,
    tell: {
      deepLink: tell('deep-link'),
      settingsSynced: tell('settings-synced'),
      updateState: tell('update-state'),
    },
  }
}

/** For a moment after `page.route`, the browser may still let a request of the page pass. */
async function untilRouted(page: Page, route: Page['route']) {
  const trial = `${ORIGIN}/routed`
  await using _ = await route(trial, (request) => request.fulfill({ status: 204 }))
  await page.evaluate(async (trial) => {
    while ((await fetch(trial)).status !== 204);
  }, trial)
}

async function answerFirstQuestions({ request }: BackEnd) {
  const answers = { featureSetupComplete: true, packsOfferDismissed: true }
  await request('renderer', 'PATCH', '/settings', answers)
}

type Listening = Window & { heardEvents?: Set<string> }

/** Runs in the page, in place of our own window's script. */
function standInForBridge(setup: { rendererToken: string; apiPort: number }) {
  const heardEvents = new Set<string>()
  const listen = (event: string) => (callback: (detail: never) => void) => {
    heardEvents.add(event)
    const listener = (happened: Event) => callback((happened as CustomEvent).detail as never)
    window.addEventListener(`test:${event}`, listener)
    return () => window.removeEventListener(`test:${event}`, listener)
  }
  const off: UpdateState = { status: 'off' }
  const test = window as unknown as Pick<BrindleWickApi, 'pickFolder' | 'saveFile'> & {
    closePage(): void
  }
  const web: Partial<BrindleWickApi['web']> = {
    openInBrowser: async (url) => void window.open(url),
    clearData: async () => {},
    onInput: listen('web-input'),
  }
  const bridge: Partial<BrindleWickApi> = {
    ...setup,
    web: web as BrindleWickApi['web'],
    updates: {
      getState: async () => off,
      check: async () => off,
      download: async () => off,
      install: async () => {},
      onState: listen('update-state'),
    },
    onDeepLink: listen('deep-link'),
    onSettingsSynced: listen('settings-synced'),
    onWordLearned: listen('word-learned'),
    refocusWindow() {},
    closeWindow: () => test.closePage(),
    pickFolder: (title, makes) => test.pickFolder(title, makes),
    saveFile: (title, name, contents, type) => test.saveFile(title, name, contents, type),
  }
  Object.assign(window, { brindleWick: bridge, heardEvents })
}
