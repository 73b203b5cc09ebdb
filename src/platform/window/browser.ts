/** The computer's own Chromium-family browser, started as a child that draws our window. */

import { execFile, spawn } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { join, resolve } from 'node:path'
import type { Duplex } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'
import { promisify } from 'node:util'
import { isPlainObject } from '../../shared/isPlainObject.ts'
import { parseJson } from '../../shared/json/parseJson.ts'
import { buildChromeUserAgent } from '../../shared/web/webTabs.ts'
import { hasScreen } from '../screen.ts'
import { BROWSER_SETTING, findBrowser } from './findBrowser.js'
import { BrowserEndedError, Connection } from './protocol.ts'
import { browserDictionary } from './spelling.ts'

interface BrowserOptions {
  /** The browser's own folder, by its whole path. Only one browser at a time may use it. */
  profileFolder: string
  /** `isolated` allows embedded web tabs; `plain` is the way out for browsers that refuse it. */
  kind: 'isolated' | 'plain'
  /** The fingerprint of the window's API certificate (`certificate.ts`), the only one trusted without an authority. */
  trustedKey?: string
  /** The page whose window a `plain` browser opens with. */
  opens?: string
  /** The words that the person added to the dictionary (`spelling.ts`). */
  ownWordsFile?: string
  /** Width and height of the first window. From then on, it opens as it was closed. */
  windowSize?: readonly [number, number]
  env?: NodeJS.ProcessEnv
}

export interface Browser {
  readonly connection: Connection
  /** Its name and version. */
  readonly version: string
  /** True where there is no screen: pages run all the same. */
  readonly headless: boolean
  readonly ended: Promise<void>
  /** Whether it has ended though nobody closed it. */
  hasCrashed(): Promise<boolean>
  end(): Promise<void>
}

/** Its message tells the person how to get a browser. */
export class NoBrowserError extends Error {}

export async function startBrowser(options: BrowserOptions): Promise<Browser> {
  const env = options.env ?? process.env
  const program = findBrowser(env)
  if (!program) throw new NoBrowserError(missingBrowser(env[BROWSER_SETTING]))
  const headless = !hasScreen(env)
  const knowsWindow = prepareProfile(options)
  const flags = browserFlags(options)
  if (!knowsWindow) flags.push(`--window-size=${(options.windowSize ?? FIRST_SIZE).join(',')}`)
  if (headless) flags.push('--headless=new', `--user-agent=${await userAgentWithScreen(program)}`)

  const { profileFolder } = options
  for (const deadline = Date.now() + PROFILE_IN_USE_MS; ; ) {
    const said: string[] = []
    try {
      const launched = await launch(program, flags, profileFolder, env, said)
      const { product } = await launched.connection.browser.send('Browser.getVersion')
      return { ...launched, version: product, headless }
    } catch (error) {
      if (!(error instanceof BrowserEndedError)) throw error
      // The browser of a back end that was killed a moment ago may still be ending.
      await wait(100)
      if (Date.now() < deadline) continue
      throw new NoBrowserError(
        `The browser “${program}” ends as soon as it is started. If another one works, name it in ` +
          `the environment variable ${BROWSER_SETTING}. This one says:\n${said.join('').trim()}`,
      )
    }
  }
}

const FIRST_SIZE = [1200, 800]

const PREFERENCES = {
  // The dialog for it covers the whole window, and a page in a web tab could ask for it for ever.
  'printing.enabled': false,
  // Many desktops draw the title bar in colours of their own otherwise, whatever our page's are.
  'extensions.theme.system_theme': 0,
  // Until the page has told its colour, the title bar is grey and not blue.
  'browser.theme.is_grayscale2': true,
}

/**
 * The browser reads all this only when it starts, and keeps its own preferences beside ours. True when
 * these say how the window was closed.
 */
function prepareProfile({ profileFolder, ownWordsFile }: BrowserOptions): boolean {
  const folder = join(profileFolder, 'Default')
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  clearOldCaches(profileFolder)
  const file = join(folder, 'Preferences')
  let preferences = existsSync(file) ? parseJson(readFileSync(file, 'utf8')) : null
  const own = isPlainObject(preferences) && preferences.browser
  const knowsWindow = isPlainObject(own) && 'app_window_placement' in own
  for (const [path, value] of Object.entries(PREFERENCES)) {
    preferences = withPreference(preferences, path.split('.'), value)
  }
  writeFileSync(`${file}.new`, JSON.stringify(preferences), { flush: true })
  renameSync(`${file}.new`, file)
  if (ownWordsFile) {
    writeFileSync(join(folder, 'Custom Dictionary.txt'), browserDictionary(ownWordsFile))
  }
  return knowsWindow
}

/** Those of older versions hold texts of the library, in the clear. */
function clearOldCaches(profileFolder: string) {
  const mark = join(profileFolder, 'old-caches-cleared')
  if (existsSync(mark)) return
  try {
    for (const entry of readdirSync(profileFolder, { recursive: true, withFileTypes: true })) {
      if (entry.name !== 'Cache' || !entry.isDirectory()) continue
      rmSync(join(entry.parentPath, entry.name), { recursive: true, force: true })
    }
    writeFileSync(mark, '')
  } catch {
    // A browser that is still ending may hold some. The next start clears them.
  }
}

function withPreference(stored: unknown, [name, ...rest]: string[], value: unknown): unknown {
  if (name === undefined) return value
  const group = isPlainObject(stored) ? stored : {}
  return { ...group, [name]: withPreference(group[name], rest, value) }
}

function missingBrowser(chosen: string | undefined): string {
  if (chosen) {
    return `The environment variable ${BROWSER_SETTING} names “${chosen}”, which is no program.`
  }
  return (
    'Brindlewick draws its window with Chromium, Chrome, Edge or Brave, and found none of them. ' +
    `Install one, or name its program in the environment variable ${BROWSER_SETTING}.`
  )
}

const PROFILE_IN_USE_MS = 5000
const FIRST_ANSWER_MS = 20_000
const CLOSING_MS = 5000

async function launch(
  program: string,
  flags: string[],
  profileFolder: string,
  env: NodeJS.ProcessEnv,
  said: string[],
): Promise<Pick<Browser, 'connection' | 'ended' | 'hasCrashed' | 'end'>> {
  const child = spawn(resolve(program), flags, {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    cwd: profileFolder,
    // Installing our page as an application also writes a menu entry that would start the
    // browser without its back end: this keeps it out of the person's menu. The programs that
    // write it take a path with a blank in it for several.
    env: { ...env, XDG_DATA_HOME: 'menu' },
  })
  const connection = new Connection(child.stdio[3] as Duplex, child.stdio[4] as Duplex)
  // Why it ends stands in its first lines; the others only have to be taken off its hands.
  child.stderr?.setEncoding('utf8').on('data', (text) => {
    if (said.length < 8) said.push(text)
  })
  const ended = new Promise<void>((resolve) => child.once('exit', () => resolve()))
  const failed = new Promise<never>((_, reject) => child.once('error', reject))
  const tooLate = wait(FIRST_ANSWER_MS, null, { ref: false }).then(() => {
    throw new Error('The browser does not answer.')
  })
  try {
    const answer = connection.browser.send('Target.setDiscoverTargets', { discover: true })
    await Promise.race([answer, failed, tooLate])
  } catch (error) {
    child.kill('SIGKILL')
    throw error
  }
  let isEnding = false
  const crashed = connection.ended.then(async () => {
    if (isEnding) return false
    await ended
    const { exitCode, signalCode } = child
    if (exitCode === 0) return false
    console.error(`[window] The browser stopped (${signalCode ?? `exit code ${exitCode}`})`)
    return true
  })
  return {
    connection,
    ended,
    hasCrashed: async () => !connection.isOpen && crashed,
    async end() {
      isEnding = true
      connection.browser.send('Browser.close').catch(() => {})
      const killer = setTimeout(() => child.kill('SIGKILL'), CLOSING_MS)
      await ended
      clearTimeout(killer)
    },
  }
}

function browserFlags(options: BrowserOptions): string[] {
  const { profileFolder, kind, trustedKey, opens } = options
  const flags = [
    '--remote-debugging-pipe',
    `--user-data-dir=${profileFolder}`,
    opens ? `--app=${opens}` : '--no-startup-window',
    '--no-first-run',
    '--no-default-browser-check',
    '--deny-permission-prompts',
    // Without a graphics card, only this gives a page WebGL.
    '--enable-unsafe-swiftshader',
  ]
  if (process.getuid?.() === 0) flags.push('--no-sandbox')
  // Each of these puts a warning bar into an ordinary window.
  if (kind === 'isolated') {
    flags.push(
      '--enable-features=IsolatedWebApps,IsolatedWebAppDevMode',
      // Sites refuse to sign people in when a page says that a program steers it.
      '--disable-blink-features=AutomationControlled',
    )
    if (trustedKey) flags.push(`--ignore-certificate-errors-spki-list=${trustedKey}`)
  }
  return flags
}

/** A browser without a screen names itself so, and sites treat it as a robot. */
async function userAgentWithScreen(program: string) {
  const { stdout } = await promisify(execFile)(program, ['--version'])
  return buildChromeUserAgent(process.platform, /[\d.]+/.exec(stdout)?.[0] ?? '')
}
