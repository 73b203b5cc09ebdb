/** Starts everything in its order, and stops it again. */

import { spawn } from 'node:child_process'
import { arch, platform, release } from 'node:os'
import { SETTINGS_SYNCED_IPC_CHANNEL } from '../bridge/channels.ts'
import { systemDialogs } from '../platform/dialogs.ts'
import { openKeystore } from '../platform/keystore.ts'
import { isPackaged } from '../platform/packaged.ts'
import type { SingleInstance } from '../platform/singleInstance.ts'
import { WindowClosedError } from '../platform/window/appWindow.ts'
import { BridgeHost } from '../platform/window/bridgeHost.ts'
import { NoBrowserError } from '../platform/window/browser.ts'
import type { Desktop } from '../platform/window/desktop.ts'
import { Spelling } from '../platform/window/spelling.ts'
import { resolveApiPort } from '../shared/apiAddress.ts'
import { USER_DATA_DIR_ENV } from '../shared/userDataPaths.ts'
import {
  localModels,
  prepareLocalModel,
  readModelsOnOffer,
  stopLocalModel,
} from './ai/local/localModels.ts'
import { setLocalModel } from './ai/localModel.ts'
import { startLocalModelIfDefault } from './ai/status.ts'
import { flushAccessSummary } from './api/accessLog.ts'
import { allowWindowOrigin } from './api/accessRules.ts'
import { stopLiveAnswers } from './api/liveAnswer.ts'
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
import { APP_FOLDER } from './appFolder.ts'
import { startBackupScheduler, stopBackupScheduler } from './backup/schedule.ts'
import { copyDeleted } from './bundles/copyUnshared.ts'
import { dataFolder } from './dataFolder.ts'
import { installDiagnostics } from './diagnostics/diagnosticsFile.ts'
import { logLibraryOpened } from './diagnostics/libraryOpened.ts'
import { appDiagnosticsSources, systemLanguage } from './diagnostics/sources.ts'
import { noteApiServer, noteStartupProblem } from './diagnostics/startupRecord.ts'
import { removeWaitingAttachments } from './library/attachments.ts'
import { purgeExpiredDeletions } from './library/recentlyDeleted.ts'
import { errorKind, logDiagnosticsEvent } from './log/log.ts'
import { noteAppStart, startLocalModelChecks } from './notices/appNotices.ts'
import { noteSecondProfile } from './notices/windowNotices.ts'
import { prepareReaders } from './reading/readers.ts'
import { findDeepLinkArg, registerLinks } from './shell/deepLinks.ts'
import { askForDownloads } from './shell/downloads.ts'
import { type EarlyBrowser, ownWordsFile } from './shell/earlyBrowser.ts'
import { installExports, removeExportDrafts } from './shell/exportFile.ts'
import { installFileDialogs } from './shell/fileDialogs.ts'
import { openExternalLink } from './shell/links.ts'
import { createWindow, getMainWindow, handleDeepLink } from './shell/mainWindow.ts'
import { endForPort } from './shell/portRefused.ts'
import { showStartProblem } from './shell/startProblem.ts'
import { updatesIncludePrereleases } from './shell/updates/channel.ts'
import { Updates, updateSource } from './shell/updates/updates.ts'
import { ensureConfig } from './storage/config.ts'
import { closeDb, getDb } from './storage/database.ts'
import { diskProblem } from './storage/diskProblems.ts'
import { initContentKey } from './storage/encryption.ts'
import { getSettings, onSettingsSaved, onSettingsSynced } from './storage/settings.ts'
import { initSodium } from './sync/format/crypto.ts'
import { installSync } from './sync/install.ts'
import { startSyncScheduler, stopSyncScheduler } from './sync/scheduler.ts'
import { testSetting } from './testSetting.ts'
import { APP_VERSION } from './version.ts'
import { startWebHistoryHousekeeping } from './web/webHistory.ts'
import { installWebTabs } from './web/webTabs.ts'

const CATALOG_WAIT_MS = 30_000
const processStartedAt = Date.now() - Math.round(process.uptime() * 1000)

/** What quitting has to end; it fills up while the application starts. */
const running: {
  instance?: SingleInstance
  api?: ApiServer
  desktop?: Desktop
  updates?: Updates
  hasSync?: true
} = {}
let isQuitting = false

/** Without a browser, nobody sees the application, but everything else runs. */
export async function start(instance: SingleInstance, browser: EarlyBrowser | null) {
  running.instance = instance
  quitWhenTold()
  logDiagnosticsEvent('info', 'app', startLine())
  const port = resolveApiPort(process.env)
  noteApiServer(port, { kind: 'not-started' })

  const bridge = new BridgeHost()
  const dialogs = systemDialogs()
  const spelling = new Spelling(ownWordsFile())
  const updates = startUpdates(bridge)
  const sources = appDiagnosticsSources({
    updates: () => updates.diagnostics(),
    browserVersion: () => running.desktop?.browserVersion,
  })
  installFileDialogs({ bridge, dialogs, getMainWindow })
  installExports(bridge, askForDownloads(dialogs))
  installDiagnostics(bridge, dialogs, sources)
  installWebTabs({ bridge, getMainWindow, openLink: (address) => openExternalLink(address) })

  const api = await serveLibrary(port, spelling).catch(() => endForPort(port, dialogs, sources))
  updates.start()
  const tokenFile = testSetting('BRINDLEWICK_TEST_TOKEN_FILE')
  if (tokenFile) writeAndVerify(tokenFile, rendererToken())

  const link = findDeepLinkArg(process.argv)
  if (link) void handleDeepLink(link)
  if (!browser) return
  void registerLinks()
  try {
    const desktop = await browser.desktop
    await unlessQuitting()
    running.desktop = desktop
    allowWindowOrigin(desktop.origin)
    if (desktop.takenPort !== null) noteSecondProfile(desktop.takenPort)
    await createWindow({
      desktop,
      bridge,
      spelling,
      apiPort: port,
      secureApiPorts: {
        calls: await startWindowApi(api.handler, browser.certificate),
        streams: await startWindowApi(api.handler, browser.certificate),
      },
      rendererToken: rendererToken(),
      onClosed(problem) {
        if (problem) void endWithoutWindow(problem)
        // On macOS, an application stays when its window is closed.
        else if (process.platform !== 'darwin') void quit()
      },
    })
    await unlessQuitting()
    if (desktop.headless)
      console.log('There is no screen: Brindlewick runs without showing its window.')
    logDiagnosticsEvent('info', 'app', `The app window is shown, ${sinceLaunch()}`)
  } catch (error) {
    await endWithoutWindow(error)
  }
}

function startUpdates(bridge: BridgeHost): Updates {
  const place = {
    platform: process.platform,
    env: process.env,
    appFolder: APP_FOLDER,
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

/** Opens the library and serves it; when it can't be opened, the answer to everything is why. */
async function serveLibrary(
  port: number,
  spelling: Spelling,
  /** It has told until now why the library couldn't be opened. */
  api: ApiServer | null = null,
): Promise<ApiServer> {
  let isOpen = false
  try {
    initApiToken()
    const keystore = openKeystore()
    initContentKey(keystore)
    await initSodium()
    await unlessQuitting()
    if (!running.hasSync) {
      installSync({
        keystore,
        takesPreReleases: (version) => updatesIncludePrereleases(dataFolder(), version),
        copyDeleted,
      })
      running.hasSync = true
    }
    getDb()
    ensureConfig()
    noteAppStart(APP_VERSION, getSettings().featureSetupComplete)
    purgeExpiredDeletions()
    removeWaitingAttachments()
    isOpen = true
    void removeExportDrafts()
    setLocalModel(localModels)
    await prepareLocalModel()
    startWebHistoryHousekeeping(() => getSettings().webHistoryDays)
    noteApiServer(port, { kind: 'starting' })
    if (api) api.answerAll()
    else api = await startApiServer(port)
    running.api = api
    await assertOwnApiServer(port)
    await unlessQuitting()
    noteApiServer(port, { kind: 'listening' })
    noteStartupProblem(null)
    startLocalModelIfDefault()
    followSpellingSetting(spelling)
    startLocalModelChecks(() => readModelsOnOffer(CATALOG_WAIT_MS))
    onSettingsSynced(() => getMainWindow()?.push(SETTINGS_SYNCED_IPC_CHANNEL))
    startSyncScheduler()
    startBackupScheduler()
    logLibraryOpened()
    const ready = 'Ready: the library is open and the local server is running'
    logDiagnosticsEvent('info', 'app', `${ready}, ${sinceLaunch()}`)
    prepareReaders()
    return api
  } catch (error) {
    await unlessQuitting()
    console.error('[Brindlewick] Fatal boot error:', error)
    if (isPortRefused(error) || error instanceof ApiPortConflictError) throw error
    const message =
      error instanceof Error
        ? (diskProblem(error) ?? error).message
        : 'Brindlewick failed to start. See the logs for details.'
    noteStartupProblem(message)
    // What comes after the library is open can't be begun twice.
    const tryAgain = isOpen
      ? undefined
      : onceAtATime(async () => void (await serveLibrary(port, spelling, running.api ?? null)))
    api?.answerProblem(message, tryAgain)
    api ??= await startDegradedApiServer(message, port, tryAgain)
    running.api = api
    noteApiServer(port, { kind: 'startup-error' })
    return api
  }
}

/** Whoever asks meanwhile gets the same answer. */
function onceAtATime(work: () => Promise<void>): () => Promise<void> {
  let current: Promise<void> | null = null
  return () => {
    current ??= work().finally(() => {
      current = null
    })
    return current
  }
}

function followSpellingSetting(spelling: Spelling) {
  const follow = () => {
    spelling.enabled = getSettings().spellcheckEnabled
  }
  follow()
  onSettingsSaved(follow)
  onSettingsSynced(follow)
}

/** Nobody could use the application then. While they read why, the library serves AI apps as usual. */
async function endWithoutWindow(error: unknown) {
  if (isQuitting) return
  if (error instanceof WindowClosedError) return quit()
  console.error(error instanceof NoBrowserError ? error.message : error)
  const { message } = diskProblem(error) ?? (error as Error)
  await showStartProblem(message, ['Close']).catch(console.error)
  process.exitCode = 1
  await quit()
}

function quitWhenTold() {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => quit())
  // The start script has gone, perhaps killed, and nothing it started may stay.
  process.on('disconnect', () => quit())
  if (process.connected === false) process.exit()
}

/** Where the start had to wait, the person may have left meanwhile: then it goes no further. */
async function unlessQuitting() {
  if (isQuitting) await new Promise(() => {})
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
  // One that is still starting ends with this process.
  const browserEnded = desktop?.close()
  await runStep(stopSyncScheduler)
  await runStep(stopLiveAnswers)
  await runStep(stopLocalModel)
  await runStep(stopBackupScheduler)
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

/** Empty when the tokens could not be made: the page then only gets to see why. */
function rendererToken(): string {
  try {
    return getRendererApiToken()
  } catch {
    return ''
  }
}
