/** The model on this computer, and those that it could have. */

import { fileURLToPath } from 'node:url'
import { MODEL_SERVER } from '../../../shared/addresses.ts'
import type {
  HardwareReport,
  LocalModelInfo,
  LocalModelOffer,
  LocalModelStatus,
} from '../../../shared/ai/localModel.ts'
import { usesModels } from '../../../shared/settings/features.ts'
import { dataFolder } from '../../dataFolder.ts'
import { appFetch, loopbackFetch } from '../../http.ts'
import {
  getSettings,
  onSettingsSaved,
  onSettingsSynced,
  settingsChangedInBackground,
  updateSettings,
} from '../../storage/settings.ts'
import { testSetting } from '../../testSetting.ts'
import type { LocalModel } from '../localModel.ts'
import { ModelDownloader } from './download/ModelDownloader.ts'
import {
  checkHardware,
  describeHardware,
  physicalCores,
  readHardwareForChecks,
  threadsFor,
} from './hardware.ts'
import { IDLE_STOP_MS, LocalRuntime } from './LocalRuntime.ts'
import { LocalModelError, MODEL_MESSAGES } from './localModelError.ts'
import { ModelCatalog } from './ModelCatalog.ts'
import {
  type CatalogLocation,
  type LocalModelManifest,
  type ModelCatalogEntry,
  requirementsForPlatform,
} from './manifests.ts'
import { cleanUpModelsFolder, findInstalledModel, modelsDir } from './modelsFolder.ts'
import { resolveCommand } from './release.ts'

/**
 * The one runtime of this process. It gets functions instead of values for whatever can change,
 * such as the data folder and the settings, so each use sees the present state.
 */
const runtime = new LocalRuntime({
  dataFolder,
  resolveCommand,
  watchdog: {
    program: process.execPath,
    script: fileURLToPath(new URL('./watchdog.ts', import.meta.url)),
  },
  fetch: loopbackFetch,
  // Cores are counted when threads are asked for, not while this module loads, since counting may
  // start a program.
  threads: async () => threadsFor(await physicalCores()),
  async hardwareRefusal() {
    // No model is passed, so only the general minimum can refuse. Disk space and a model's own
    // wishes don't stop one that is already here.
    const { verdict, message } = checkHardware(await measure())
    return verdict === 'unavailable' ? (message ?? null) : null
  },
  idleMinutes() {
    const { features, localModelIdleMinutes } = getSettings()
    // Switched off, nothing can ask it any more.
    return usesModels(features) ? localModelIdleMinutes : 0
  },
  idleMs: Number(testSetting('BRINDLEWICK_TEST_LOCAL_IDLE_MS')) || IDLE_STOP_MS,
})

const catalog = new ModelCatalog({
  fetch: appFetch,
  location: catalogLocation,
  fallback: builtInDefaultModel,
})

/**
 * The downloader is kept together with the folder it was made for, so a change of the data folder
 * can be noticed.
 */
let madeFor: { folder: string; downloader: ModelDownloader } | null = null

/** One for the data folder in use. */
function downloader(): ModelDownloader {
  const folder = dataFolder()
  // Also true at the first call, when nothing has been made. The same folder gives the same
  // downloader back, so its running download stays within reach of the status and of cancel.
  if (madeFor?.folder !== folder) {
    const made = new ModelDownloader({
      dataFolder: folder,
      fetch: appFetch,
      defaultManifestUrl,
      // Read at each call, so a licence accepted after the downloader was made counts as well.
      acceptedLicence: () => getSettings().localModelLicence,
      releaseModel: () => runtime.releaseModel(),
      // The window then reads its settings and what AI can do again.
      afterInstall: settingsChangedInBackground,
    })
    madeFor = { folder, downloader: made }
  }
  return madeFor.downloader
}

/** What requests, the status and the start use. */
export const localModels: LocalModel = {
  installed: () => runtime.installedModel(),
  // Not awaited: whoever asks for the check goes on at once.
  check: () => void runtime.check(),
  acquire: () => runtime.acquire(),
  warmUp: () => runtime.warmUp(),
  recordRun: (timings) => runtime.recordRun(timings),
  status: () => localStatus(),
  async statusWithOffers({ waitForCatalog }) {
    // Comes before the status on purpose: localStatus takes names and tier from the catalogue's
    // snapshot, which this wait may have renewed.
    const available = await getLocalModelOffers({ waitForCatalog })
    return { ...localStatus(), available }
  },
}

/** For the start, before the API answers. */
export async function prepareLocalModel() {
  // Registered for saved and for synced settings alike, as the idle time can change either way.
  const follow = () => runtime.idleSettingChanged()
  onSettingsSaved(follow)
  onSettingsSynced(follow)
  // A server that can't be ended does no harm to the start.
  await runtime.cleanupStale().catch(() => {})
  // Tidying follows the clean-up of stale servers. A failure is logged and the start goes on.
  try {
    await cleanUpModelsFolder(dataFolder())
  } catch (error) {
    console.error('[Brindlewick] Could not tidy the local model folder:', error)
  }
}

export function stopLocalModel() {
  runtime.stop()
}

/** Null while the catalogue itself hasn't been read. */
export async function readModelsOnOffer(waitMs: number): Promise<ModelCatalogEntry[] | null> {
  const { models, fromCatalog } = await catalog.view(waitMs)
  // Without this test the built-in fallback would pass for a list that the catalogue had
  // published.
  return fromCatalog ? models : null
}

export async function getLocalModelInfo(name?: string): Promise<LocalModelInfo> {
  // Without a name the catalogue resolves its default model; a name that isn't offered rejects
  // before a manifest is loaded.
  return infoOf(await downloader().loadManifest(await catalog.resolve(name)))
}

/** The person read the terms of the model itself, which belong to its maker. */
export async function acceptLocalModelLicence(name?: string): Promise<LocalModelInfo> {
  // Licence, name and version are taken from the manifest and not from the caller, so the record
  // says exactly which terms were accepted.
  const manifest = await downloader().loadManifest(await catalog.resolve(name))
  updateSettings({
    localModelLicence: {
      licence: manifest.licence,
      modelName: manifest.name,
      modelVersion: manifest.version,
      acceptedAt: new Date().toISOString(),
    },
  })
  // Built after the settings are saved, so that licenceAccepted can already take the new record
  // into account.
  return infoOf(manifest)
}

export async function checkThisComputer(name?: string): Promise<HardwareReport> {
  // Uses what is known of the catalogue now and doesn't wait for the network.
  const { models } = catalog.snapshot()
  const model =
    name === undefined
      ? (models.find((offered) => offered.default) ?? models[0])
      : models.find((offered) => offered.name === name)
  if (!model) throw new LocalModelError(404, MODEL_MESSAGES.notOffered)
  const requirements = requirementsForPlatform(model.requirements)
  return describeHardware(await measure(), requirements, targetOf(model))
}

/** The download goes on in the background. */
export async function startLocalModelDownload(name?: string) {
  const model = await catalog.resolve(name)
  // Only the general minimum refuses here. A model whose own wish for memory isn't met, the
  // verdict 'below', may still be downloaded.
  const { verdict, message } = checkHardware(await measure())
  if (verdict === 'unavailable') throw new LocalModelError(422, message ?? '')
  // The choice is saved only once the start has succeeded, so a refused start leaves the earlier
  // choice in place.
  await downloader().start(model)
  updateSettings({ localModelChoice: model.name })
}

export function cancelLocalModelDownload(): Promise<void> {
  return downloader().cancel()
}

export async function removeLocalModel() {
  // Removed first, so a failed removal doesn't clear the choice.
  await downloader().remove()
  updateSettings({ localModelChoice: null })
}

function localStatus(): LocalModelStatus {
  const { models } = catalog.snapshot()
  const installed = findInstalledModel(dataFolder())
  // Undefined when nothing is installed or the catalogue doesn't list the model; the tier is then
  // left out of the status.
  const tier = models.find(({ name }) => name === installed?.name)?.tier
  const names = new Map(models.map(({ name, displayName }) => [name, displayName]))
  // Set after the catalogue's names, so the installed model's own credit wins. It also gives a
  // name to a model that is no longer on offer.
  if (installed?.credit) names.set(installed.name, installed.credit.displayName)
  return {
    ...runtime.status(),
    ...(tier && { tier }),
    modelNames: Object.fromEntries(names),
    download: downloader().downloadStatus(),
  }
}

async function getLocalModelOffers({ waitForCatalog = false }): Promise<LocalModelOffer[]> {
  const { models } = waitForCatalog ? await catalog.view() : catalog.snapshot()
  // Measured once for the whole list, so every offer is judged by the same figures.
  const hardware = await measure()
  return models.map((model) => {
    const { name, tier, displayName, bytes } = model
    const requirements = requirementsForPlatform(model.requirements)
    // Unlike the check before a download, this one takes in the model's size and its own
    // requirements.
    const check = checkHardware(hardware, requirements, targetOf(model))
    return {
      name,
      tier,
      displayName,
      bytes,
      ...(model.default && { default: true as const }),
      requirements,
      ...check,
    }
  })
}

/** The installed model needs no more room. */
function targetOf({ name, displayName, bytes }: ModelCatalogEntry) {
  // Leaving out the size makes checkHardware skip the disk test.
  if (findInstalledModel(dataFolder())?.name === name) return { displayName }
  // Parts on the disk lower the need for room; a model without any counts as 0.
  const downloadedBytes = downloader().downloadedBytesByModel().get(name) ?? 0
  return { displayName, bytes, downloadedBytes }
}

function infoOf(manifest: LocalModelManifest): LocalModelInfo {
  const { name, displayName, version, bytes, licence, licenceUrl, sourceUrl, minRamGb } = manifest
  return {
    name,
    displayName,
    version,
    bytes,
    licence,
    licenceUrl,
    sourceUrl,
    minRamGb,
    contextSize: manifest.contextSize,
    licenceAccepted: downloader().licenceAccepted(manifest),
  }
}

/**
 * Disk space is read for the models folder, which may lie on another disk than the program.
 */
function measure() {
  return readHardwareForChecks(modelsDir(dataFolder()))
}

function defaultManifestUrl(): string {
  const given = testSetting('BRINDLEWICK_TEST_LOCAL_MODEL_MANIFEST_URL')
  return given || `${MODEL_SERVER}/qwen3.5-2b-q4_k_m/v1/manifest.json`
}

function catalogLocation(): CatalogLocation | null {
  const given = testSetting('BRINDLEWICK_TEST_LOCAL_MODEL_CATALOG_URL')
  // A test's catalogue comes first, and it may name manifests on this computer.
  if (given) return { url: given, allowLoopback: true }
  // With only a test manifest given no catalogue is read, so the built-in entry, which uses that
  // manifest, is the one on offer.
  if (testSetting('BRINDLEWICK_TEST_LOCAL_MODEL_MANIFEST_URL')) return null
  return { url: `${MODEL_SERVER}/catalog/v1.json`, allowLoopback: false }
}

/**
 * The fallback has to carry the size itself, because the disk test runs before a manifest is
 * loaded: twice 1,280,835,840 bytes is shown as a need of 2.6 GB.
 */
function builtInDefaultModel(): ModelCatalogEntry {
  return {
    name: 'qwen3.5-2b-q4_k_m',
    displayName: 'Qwen3.5 2B',
    tier: 'standard',
    default: true,
    manifestUrl: defaultManifestUrl(),
    bytes: 1_280_835_840,
    requirements: { default: { minRamGb: 8 }, darwin: { minRamGb: 8 } },
    builtIn: true,
  }
}
