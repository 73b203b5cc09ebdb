/** The computer's own Chromium-family browser, started as a child that draws our window. */

import { execFile, spawn } from 'node:child_process'
import { accessSync, constants, mkdirSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import type { Duplex } from 'node:stream'
import { promisify } from 'node:util'
import { Connection } from './protocol.ts'
import { hasScreen } from './screen.ts'

export const BROWSER_SETTING = 'BRINDLEWICK_BROWSER'

export interface BrowserOptions {
  /** The browser's own folder. Only one browser at a time may use it. */
  profileFolder: string
  /** `isolated` allows embedded web tabs; `plain` is the way out for browsers that refuse it. */
  kind: 'isolated' | 'plain'
  /** The fingerprint of the window's API certificate (`certificate.ts`), the only one trusted without an authority. */
  trustedKey?: string
  /** The page whose window a `plain` browser opens with. */
  opens?: string
  env?: NodeJS.ProcessEnv
}

export interface Browser {
  readonly connection: Connection
  readonly kind: BrowserOptions['kind']
  /** True where there is no screen: pages run all the same. */
  readonly headless: boolean
  readonly ended: Promise<void>
  end(): Promise<void>
}

export class NoBrowserError extends Error {
  constructor() {
    super(
      'Brindlewick draws its window with Chromium, Chrome, Edge or Brave, and found none of them. ' +
        `Install one, or name its program in the environment variable ${BROWSER_SETTING}.`,
    )
  }
}

/** The program of a browser that can draw our window; null when the computer has none. */
export function findBrowser(env: NodeJS.ProcessEnv = process.env): string | null {
  const chosen = env[BROWSER_SETTING]
  if (chosen) return isProgram(chosen) ? chosen : null
  return browserPlaces(env).find(isProgram) ?? null
}

export async function startBrowser(options: BrowserOptions): Promise<Browser> {
  const env = options.env ?? process.env
  const program = findBrowser(env)
  if (!program) throw new NoBrowserError()
  const headless = !hasScreen(env)
  mkdirSync(options.profileFolder, { recursive: true, mode: 0o700 })

  const flags = browserFlags(options)
  if (headless) flags.push('--headless=new', `--user-agent=${await userAgentWithScreen(program)}`)
  const child = spawn(program, flags, {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    // Installing our page as an application also writes a menu entry that would start the
    // browser without its back end: this keeps it out of the person's menu.
    env: { ...env, XDG_DATA_HOME: join(options.profileFolder, 'menu') },
  })
  const failed = new Promise<never>((_, reject) => child.once('error', reject))
  const connection = new Connection(child.stdio[3] as Duplex, child.stdio[4] as Duplex)
  const ended = new Promise<void>((resolve) => child.once('exit', () => resolve()))

  const end = async () => {
    connection.browser.send('Browser.close').catch(() => {})
    const killer = setTimeout(() => child.kill('SIGKILL'), 5000)
    await ended
    clearTimeout(killer)
  }
  try {
    // A second browser on a profile in use never answers.
    await Promise.race([connection.browser.send('Browser.getVersion'), failed, timeLimit(20_000)])
  } catch (error) {
    child.kill('SIGKILL')
    throw error
  }
  return { connection, kind: options.kind, headless, ended, end }
}

function browserFlags({ profileFolder, kind, trustedKey, opens }: BrowserOptions): string[] {
  const flags = [
    '--remote-debugging-pipe',
    `--user-data-dir=${profileFolder}`,
    opens ? `--app=${opens}` : '--no-startup-window',
    '--no-first-run',
    '--no-default-browser-check',
    '--window-size=1200,800',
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
  const major = /(\d+)\./.exec(stdout)?.[1] ?? '0'
  return `Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/${major}.0.0.0 Safari/537.36`
}

/** Every place where such a browser usually lies, the likeliest first. Only Linux has been tried. */
function browserPlaces(env: NodeJS.ProcessEnv): string[] {
  if (process.platform === 'darwin') {
    const names = ['Google Chrome', 'Chromium', 'Microsoft Edge', 'Brave Browser']
    const folders = ['/Applications', join(env.HOME ?? '/', 'Applications')]
    return folders.flatMap((folder) =>
      names.map((name) => join(folder, `${name}.app`, 'Contents', 'MacOS', name)),
    )
  }
  if (process.platform === 'win32') {
    const programs = [
      ['Google', 'Chrome', 'Application', 'chrome.exe'],
      ['Chromium', 'Application', 'chrome.exe'],
      ['Microsoft', 'Edge', 'Application', 'msedge.exe'],
      ['BraveSoftware', 'Brave-Browser', 'Application', 'brave.exe'],
    ]
    const folders = [env.PROGRAMFILES, env['PROGRAMFILES(X86)'], env.LOCALAPPDATA]
    return folders.flatMap((folder) =>
      folder ? programs.map((program) => join(folder, ...program)) : [],
    )
  }
  const names = [
    'chromium',
    'chromium-browser',
    'google-chrome',
    'google-chrome-stable',
    'microsoft-edge',
    'brave-browser',
  ]
  const folders = [...(env.PATH ?? '').split(delimiter).filter(Boolean), '/usr/bin', '/snap/bin']
  return names.flatMap((name) => folders.map((folder) => join(folder, name)))
}

function isProgram(path: string) {
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    return false
  }
}

function timeLimit(milliseconds: number) {
  return new Promise<never>((_, reject) => {
    const message = 'The browser does not answer. Perhaps another one uses the same profile.'
    setTimeout(() => reject(new Error(message)), milliseconds).unref()
  })
}
