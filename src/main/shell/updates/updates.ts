/** Keeps the application up to date: when it looks for a newer version, and what the page hears of it. */

import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { inspect } from 'node:util'
import {
  CHECK_FOR_UPDATES_CHANNEL,
  DOWNLOAD_UPDATE_CHANNEL,
  GET_UPDATE_STATE_CHANNEL,
  INSTALL_UPDATE_CHANNEL,
  UPDATE_STATE_CHANNEL,
} from '../../../bridge/channels.ts'
import type { UpdateState } from '../../../bridge/types.ts'
import type { AppWindow } from '../../../platform/window/appWindow.ts'
import type { BridgeHost } from '../../../platform/window/bridgeHost.ts'
import { UPDATE_FEED } from '../../../shared/addresses.ts'
import { compareAppVersions } from '../../../shared/appVersions.ts'
import type { UpdateDiagnostics } from '../../diagnostics/sources.ts'
import { logDiagnosticsEvent } from '../../log/log.ts'
import { isDbOpen } from '../../storage/database.ts'
import { diskProblem } from '../../storage/diskProblems.ts'
import { getSettings, onSettingsSaved } from '../../storage/settings.ts'
import { downloadUpdate, installUpdate } from './archive.ts'
import { followRememberedChannel } from './channel.ts'
import { findUpdate, type Update } from './feed.ts'

const FIRST_CHECK_MS = 10_000
const CHECK_EVERY_MS = 4 * 60 * 60 * 1000
const TEST_FEED_ENV = 'BRINDLEWICK_TEST_UPDATE_FEED'

interface UpdateOptions {
  bridge: BridgeHost
  getMainWindow(): Pick<AppWindow, 'push'> | null
  dataFolder: string
  currentVersion: string
  /** Where updates come from; null where there are none. */
  source: UpdateSource | null
  /** Quits the application and starts it again, with the update in place. */
  restart(): void
}

interface UpdateSource {
  feed: string
  firstCheckMs: number
  /** The folder that an update replaces. */
  installFolder: string
}

/** Only an installed build on Windows or macOS has updates; one run from its sources may try a feed. */
export function updateSource(
  packaged: boolean,
  place: {
    platform: NodeJS.Platform
    env: NodeJS.ProcessEnv
    appFolder: string
    dataFolder: string
  },
): UpdateSource | null {
  const testFeed = !packaged && place.env[TEST_FEED_ENV]
  if (testFeed) {
    writeTestConfig(place.dataFolder, testFeed)
    const installFolder = join(place.dataFolder, 'test-installed-update')
    return { feed: testFeed, firstCheckMs: 0, installFolder }
  }
  const updates = packaged && (place.platform === 'win32' || place.platform === 'darwin')
  if (!updates) return null
  return { feed: UPDATE_FEED, firstCheckMs: FIRST_CHECK_MS, installFolder: place.appFolder }
}

/** Tells whoever looks into the data folder of a trial which feed it follows. */
function writeTestConfig(dataFolder: string, feed: string) {
  const lines = [
    'provider: generic',
    `url: ${feed}`,
    'updaterCacheDirName: brindlewick-updater-test',
  ]
  writeFileSync(join(dataFolder, 'test-app-update.yml'), `${lines.join('\n')}\n`)
}

export class Updates {
  readonly #options: UpdateOptions
  readonly #channel: string
  readonly #timers: NodeJS.Timeout[] = []
  #state: UpdateState = { status: 'off' }
  #lastCheck: UpdateDiagnostics['lastCheck'] = null
  /** The newest version that a check has found. */
  #found: Update | null = null
  #check: Promise<void> | null = null
  /** Whether the person asked for what is under way, and so wants to hear that it failed. */
  #askedFor = false
  #installsOnClose = true
  #installAskedFor = false
  /** The version that an earlier run failed to install, if this one is still older. */
  readonly #failedVersion: string | null

  constructor(options: UpdateOptions) {
    this.#options = options
    this.#channel = followRememberedChannel(options.dataFolder, options.currentVersion)
    this.#failedVersion = this.#readFailedVersion()
    this.#answerPage()
    if (!options.source) return

    onSettingsSaved(({ autoInstallUpdates }) => this.#applyAutoInstall(autoInstallUpdates))
    if (this.#failedVersion === null) this.#setState({ status: 'idle' })
    else this.#setState({ status: 'error', message: installProblem(this.#failedVersion) })
  }

  /** Begins to look for new versions. The library is open by then, or it can't be opened. */
  start() {
    const { source } = this.#options
    if (!source) return
    const check = () => this.check(false)
    this.#timers.push(
      setTimeout(check, source.firstCheckMs).unref(),
      setInterval(check, CHECK_EVERY_MS).unref(),
    )
  }

  stop() {
    for (const timer of this.#timers) clearTimeout(timer)
  }

  diagnostics(): UpdateDiagnostics {
    return { channel: this.#channel, status: this.#state.status, lastCheck: this.#lastCheck }
  }

  /** Looks for a newer version, unless one is on its way. Never fails: the state tells the result. */
  async check(askedFor: boolean) {
    if (['off', 'checking', 'downloading', 'ready'].includes(this.#state.status)) return
    this.#askedFor = askedFor
    if (askedFor) this.#setState({ status: 'checking' })
    this.#check ??= this.#lookForUpdate().finally(() => {
      this.#check = null
    })
    await this.#check
  }

  /** The last thing that quitting does: puts a downloaded update in place, if that is wanted. */
  async installIfWanted() {
    const { source } = this.#options
    const wanted = this.#installAskedFor || this.#installsOnClose
    if (!source || !this.#found || this.#state.status !== 'ready' || !wanted) return
    const { version, sha256 } = this.#found
    try {
      await installUpdate(this.#archive(this.#found), sha256, source.installFolder)
    } catch (error) {
      // The window is closed by now: the next start tells the person.
      writeFileSync(this.#failureNote(), version)
      throw error
    }
  }

  #answerPage() {
    const { bridge, restart } = this.#options
    bridge.handle(GET_UPDATE_STATE_CHANNEL, () => this.#state)
    bridge.handle(CHECK_FOR_UPDATES_CHANNEL, async () => {
      await this.check(true)
      return this.#state
    })
    bridge.handle(DOWNLOAD_UPDATE_CHANNEL, async () => {
      if (this.#state.status !== 'available' || !this.#found) return this.#state
      this.#askedFor = true
      log('info', `Update download started: version ${this.#found.version}`)
      await this.#download(this.#found)
      return this.#state
    })
    bridge.handle(INSTALL_UPDATE_CHANNEL, () => {
      if (this.#state.status !== 'ready') return
      log('info', 'Update install: restarting to install the downloaded update')
      this.#installAskedFor = true
      restart()
    })
  }

  async #lookForUpdate() {
    const { source, currentVersion } = this.#options
    this.#applyAutoInstall(wantsAutoInstall())
    const reason = this.#askedFor ? 'asked for' : 'automatic'
    log('info', `Update check started (${this.#channel}, ${reason})`)
    try {
      this.#found = await findUpdate(source?.feed ?? '', this.#channel, currentVersion)
    } catch (error) {
      this.#fail(error)
      return
    }
    const found = this.#found
    const result = found ? `version ${found.version} available` : 'up to date'
    this.#lastCheck = { at: new Date().toISOString(), result }
    log('info', `Update check (${this.#channel}): ${result}`)
    if (!found) this.#setState({ status: 'up-to-date' })
    // Whoever asked for the check is answered before the download ends.
    else if (this.#installsOnClose) void this.#download(found)
    else this.#setState({ status: 'available', version: found.version })
  }

  async #download(update: Update) {
    const { version } = update
    this.#setState({ status: 'downloading', version, percent: 0 })
    try {
      const archive = this.#archive(update)
      removeOtherFiles(this.#downloads(), archive)
      let shown = 0
      await downloadUpdate(update, archive, (percent) => {
        if (percent < shown + 1) return
        shown = percent
        this.#setState({ status: 'downloading', version, percent })
      })
      log('info', `Update downloaded: version ${version}`)
      this.#setState({
        status: 'ready',
        version,
        installsOnClose: this.#installsOnClose,
        ...(version === this.#failedVersion && { problem: installProblem(version) }),
      })
    } catch (error) {
      this.#fail(error)
    }
  }

  #fail(error: unknown) {
    const { status } = this.#state
    this.#lastCheck = { at: new Date().toISOString(), result: 'failed' }
    log('warn', status === 'downloading' ? 'Update download failed' : 'Update check failed')
    console.error('[updates]', error)
    // A check that nobody asked for fails in silence: there will be another.
    if (this.#askedFor || status === 'checking' || status === 'downloading') {
      this.#setState({ status: 'error', message: updateErrorMessage(error) })
    }
  }

  #applyAutoInstall(on: boolean) {
    this.#installsOnClose = on
    if (this.#state.status === 'ready' && this.#state.installsOnClose !== on) {
      this.#setState({ ...this.#state, installsOnClose: on })
    }
  }

  #setState(state: UpdateState) {
    this.#state = state
    const window = this.#options.getMainWindow()
    window?.push(UPDATE_STATE_CHANNEL, state)
  }

  #downloads() {
    return join(this.#options.dataFolder, 'updates')
  }

  #archive({ sha256 }: Update) {
    return join(this.#downloads(), `${sha256}.tar.gz`)
  }

  /** It lies among the downloads, and goes with them. */
  #failureNote() {
    return join(this.#downloads(), 'failed-version.txt')
  }

  #readFailedVersion(): string | null {
    try {
      const version = readFileSync(this.#failureNote(), 'utf8')
      return compareAppVersions(version, this.#options.currentVersion) > 0 ? version : null
    } catch {
      return null // nothing has failed
    }
  }
}

/** The sentence for the person; the log has the error itself. */
export function updateErrorMessage(error: unknown): string {
  const problem = diskProblem(error)
  if (problem) return problem.message
  // The reason why a request failed stands in the causes of its error.
  return UNREACHABLE.test(inspect(error))
    ? 'Couldn’t reach the update server. Check your internet connection; Brindlewick tries again later.'
    : 'Couldn’t check for updates. Brindlewick tries again later.'
}

function installProblem(version: string): string {
  return `Version ${version} couldn’t be installed. Make sure that the disk has room and that Brindlewick may change the folder it’s installed in, then try again.`
}

const UNREACHABLE =
  /ERR_INTERNET_DISCONNECTED|ERR_NAME_NOT_RESOLVED|ENOTFOUND|ECONNREFUSED|ECONNRESET|ETIMEDOUT|ERR_CONNECTION|ERR_PROXY|ERR_TIMED_OUT|ERR_NETWORK|net::|UND_ERR|TimeoutError/i

function wantsAutoInstall(): boolean {
  return isDbOpen() ? getSettings().autoInstallUpdates : true
}

/** Only the download of the newest version is worth its place. */
function removeOtherFiles(folder: string, kept: string) {
  mkdirSync(folder, { recursive: true })
  for (const name of readdirSync(folder)) {
    const path = join(folder, name)
    if (path !== kept) rmSync(path, { recursive: true })
  }
}

function log(level: 'info' | 'warn', message: string) {
  logDiagnosticsEvent(level, 'app', message)
}
