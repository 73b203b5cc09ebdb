/** Starts everything in its order, and stops it again. */

import { spawn } from 'node:child_process'
import { arch, platform, release } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { SETTINGS_SYNCED_IPC_CHANNEL } from '../bridge/channels.ts'
import { WindowClosedError } from '../platform/appWindow.ts'
import { BridgeHost } from '../platform/bridgeHost.ts'
import { NoBrowserError } from '../platform/browser.ts'
import { type Certificate, createCertificate } from '../platform/certificate.ts'
import { registerScheme } from '../platform/deepLinks.ts'
import { type Desktop, startDesktop } from '../platform/desktop.ts'
import { type FileDialogs, systemDialogs } from '../platform/dialogs.ts'
import { openKeystore } from '../platform/keystore.ts'
import { isPackaged } from '../platform/packaged.ts'
import type { SingleInstance } from '../platform/singleInstance.ts'
import { Spelling } from '../platform/spelling.ts'
import { flushAccessSummary } from './api/accessLog.ts'
import { allowWindowOrigin } from './api/accessRules.ts'
import { isPortRefused } from './api/portProblem.ts'
import {
  ApiPortConflictError,
  type ApiServer,
  assertOwnApiServer,
  startApiServer,
  startDegradedApiServer,
  startWindowApi,
} from './api/server.ts'
import { getRendererApiToken, initApiToken, writeAndVerify } from './api/tokens.ts'
import { resolveApiPort } from './apiPort.ts'
import { dataFolder } from './dataFolder.ts'
import { installDiagnostics } from './diagnostics/diagnosticsFile.ts'
import { logLibraryOpened } from './diagnostics/libraryOpened.ts'
import { appDiagnosticsSources, systemLanguage } from './diagnostics/sources.ts'
import { noteApiServer, noteStartupProblem } from './diagnostics/startupRecord.ts'
import { purgeExpiredDeletions } from './library/recentlyDeleted.ts'
import { errorKind, logDiagnosticsEvent } from './log/log.ts'
import { noteAppStart } from './notices/appNotices.ts'
import { DEEP_LINK_PROTOCOL, findDeepLinkArg } from './shell/deepLinks.ts'
import { askForDownloads } from './shell/downloads.ts'
import { installFileDialogs } from './shell/fileDialogs.ts'
import { createWindow, getMainWindow, handleDeepLink } from './shell/mainWindow.ts'
import { endForPort } from './shell/portRefused.ts'
import { Updates, updateSource } from './shell/updates/updates.ts'
import { ensureConfig } from './storage/config.ts'
import { closeDb, getDb } from './storage/database.ts'
import { initContentKey } from './storage/encryption.ts'
import {
  applySpellcheckSetting,
  getSettings,
  onSettingsSynced,
  setSpellchecker,
} from './storage/settings.ts'
import { USER_DATA_DIR_ENV } from './userData.ts'
import { APP_VERSION } from './version.ts'
import { startWebHistoryHousekeeping } from './web/webHistory.ts'

const appFolder = fileURLToPath(new URL('../..', import.meta.url))
const processStartedAt = Date.now() - Math.round(process.uptime() * 1000)

/** What quitting has to end; it fills up while the application starts. */
const running: {
  instance?: SingleInstance
  api?: ApiServer
  desktop?: Promise<Desktop>
  browserVersion?: string
  updates?: Updates
} = {}
let isQuitting = false

export async function start(instance: SingleInstance) {
  running.instance = instance
  // However this process ends, it leaves no lock and no socket behind.
  process.on('exit', () => instance.release())
  quitWhenTold()
  logDiagnosticsEvent('info', 'app', startLine())
  const port = resolveApiPort()
  noteApiServer(port, { kind: 'not-started' })

  const bridge = new BridgeHost()
  const dialogs = systemDialogs()
  const spelling = new Spelling(join(dataFolder(), 'dictionary.txt'))
  const updates = startUpdates(bridge)
  const sources = appDiagnosticsSources({
    updates: () => updates.diagnostics(),
    browserVersion: () => running.browserVersion,
  })
  installFileDialogs({ bridge, dialogs, getMainWindow })
  installDiagnostics(bridge, dialogs, sources)
  setSpellchecker((enabled) => {
    spelling.enabled = enabled
  })
  const certificate = createCertificate()
  // The browser starts while the library opens.
  if (!testSetting('BRINDLEWICK_TEST_NO_WINDOW')) startBrowserEarly(certificate, dialogs)

  const api = await serveLibrary(port).catch(() => endForPort(port, dialogs, sources))
  running.api = api
  const tokenFile = testSetting('BRINDLEWICK_TEST_TOKEN_FILE')
  if (tokenFile) writeAndVerify(tokenFile, rendererToken())

  const link = findDeepLinkArg(process.argv)
  if (link) handleDeepLink(link)
  if (!running.desktop) return
  try {
    const desktop = await running.desktop
    running.browserVersion = desktop.browserVersion
    allowWindowOrigin(desktop.origin)
    await createWindow({
      desktop,
      bridge,
      spelling,
      apiPort: port,
      secureApiPorts: {
        calls: await startWindowApi(api.handler, certificate),
        streams: await startWindowApi(api.handler, certificate),
      },
      rendererToken: rendererToken(),
      onClosed() {
        // On macOS, an application stays when its window is closed.
        if (process.platform !== 'darwin') quit()
      },
    })
    if (desktop.headless)
      console.log('There is no screen: Brindlewick runs without showing its window.')
    logDiagnosticsEvent('info', 'app', `The app window is shown, ${sinceLaunch()}`)
  } catch (error) {
    if (error instanceof WindowClosedError) quit()
    else endWithoutWindow(error)
  }
}

function startUpdates(bridge: BridgeHost): Updates {
  const place = {
    platform: process.platform,
    env: process.env,
    appFolder,
    dataFolder: dataFolder(),
  }
  running.updates = new Updates({
    bridge,
    getMainWindow,
    dataFolder: dataFolder(),
    currentVersion: APP_VERSION,
    source: updateSource(isPackaged(), place),
    restart: () => quit({ restart: true }),
  })
  return running.updates
}

function startBrowserEarly(certificate: Certificate, dialogs: FileDialogs) {
  running.desktop = startDesktop({
    profileFolder: join(dataFolder(), 'browser'),
    pagesFolder: join(appFolder, 'dist', 'ui'),
    trustedKey: certificate.fingerprint,
    chooseDownloadPath: askForDownloads(dialogs),
  })
  running.desktop.catch(() => {}) // told when the window should open
  registerLinks()
}

/** Opens the library and serves it; when it can't be opened, the answer to everything is why. */
async function serveLibrary(port: number): Promise<ApiServer> {
  let api: ApiServer | null = null
  try {
    initApiToken()
    initContentKey(openKeystore())
    getDb()
    ensureConfig()
    purgeExpiredDeletions()
    startWebHistoryHousekeeping(() => getSettings().webHistoryDays)
    noteApiServer(port, { kind: 'starting' })
    api = await startApiServer(port)
    await assertOwnApiServer(port)
    noteApiServer(port, { kind: 'listening' })
    const { spellcheckEnabled, featureSetupComplete } = getSettings()
    applySpellcheckSetting(spellcheckEnabled)
    noteAppStart(APP_VERSION, featureSetupComplete)
    onSettingsSynced(() => getMainWindow()?.push(SETTINGS_SYNCED_IPC_CHANNEL))
    logLibraryOpened()
    const ready = 'Ready: the library is open and the local server is running'
    logDiagnosticsEvent('info', 'app', `${ready}, ${sinceLaunch()}`)
    return api
  } catch (error) {
    console.error('[Brindlewick] Fatal boot error:', error)
    if (isPortRefused(error) || error instanceof ApiPortConflictError) throw error
    const message =
      error instanceof Error
        ? error.message
        : 'Brindlewick failed to start. See the logs for details.'
    noteStartupProblem(message)
    api?.answerProblem(message)
    api ??= await startDegradedApiServer(message, port)
    noteApiServer(port, { kind: 'startup-error' })
    return api
  }
}

/** Nobody could use the application then; who started it reads the terminal. */
function endWithoutWindow(error: unknown) {
  if (isQuitting) return
  console.error(error instanceof NoBrowserError ? error.message : error)
  closeDb()
  process.exit(1)
}

function quitWhenTold() {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => quit())
  // The start script has gone, perhaps killed, and nothing it started may stay.
  process.on('disconnect', () => quit())
  if (process.connected === false) process.exit()
}

async function quit({ restart = false } = {}) {
  if (isQuitting) return
  isQuitting = true
  const { instance, api, desktop, updates } = running
  logDiagnosticsEvent('info', 'app', 'Brindlewick is closing')
  flushAccessSummary()
  await runStep(() => instance?.stopListening())
  // From here on, a late request must not open the library again.
  api?.answerProblem('Brindlewick is closing.')
  const browserEnded = desktop?.then((opened) => opened.close())
  await runStep(() => updates?.stop())
  await runStep(closeDb)
  await runStep(() => browserEnded)
  await runStep(() => updates?.installIfWanted())
  if (restart) {
    spawn(process.execPath, process.argv.slice(1), { detached: true, stdio: 'ignore' }).unref()
  }
  process.exit()
}

/** Whatever becomes of one step, the next ones still run. */
async function runStep(step: () => unknown) {
  try {
    await step()
  } catch (error) {
    console.warn(`[quit] a shutdown step failed: ${errorKind(error)}`)
  }
}

function startLine(): string {
  const source = isPackaged() ? 'installed' : 'run from source'
  const folder = process.env[USER_DATA_DIR_ENV] ? 'custom (test or development)' : 'standard'
  const system = `${platform()} ${arch()}, OS ${release()}, ${systemLanguage()}`
  return `Brindlewick ${APP_VERSION} started (${source}, ${system}, data folder: ${folder})`
}

function sinceLaunch(): string {
  return `${Date.now() - processStartedAt} ms after launch`
}

async function registerLinks() {
  try {
    const program = join(appFolder, 'start.js')
    await registerScheme(DEEP_LINK_PROTOCOL, [process.execPath, program])
  } catch (error) {
    logDiagnosticsEvent('warn', 'app', `Links can't open Brindlewick here: ${errorKind(error)}`)
  }
}

/** Empty when the tokens could not be made: the page then only gets to see why. */
function rendererToken(): string {
  try {
    return getRendererApiToken()
  } catch {
    return ''
  }
}

/** A setting for tests, which an installed build never heeds. */
function testSetting(name: string): string | undefined {
  return isPackaged() ? undefined : process.env[name]
}
