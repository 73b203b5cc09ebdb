/**
 * Brings one model onto this computer, in the background: fetched in pieces, resumed after a stop
 * or a restart, checked, and put in the place of the model before it.
 */

import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { DownloadStatus } from '../../../../shared/ai/localModel.ts'
import type { LocalModelLicence } from '../../../../shared/settings/defaults.ts'
import { freeDiskBytes, lowDiskMessage } from '../hardware.ts'
import { LocalModelError, MODEL_MESSAGES } from '../localModelError.ts'
import { fetchManifest, type LocalModelManifest, type ModelCatalogEntry } from '../manifests.ts'
import {
  fileSize,
  findInstalledModel,
  listModelFolder,
  manifestFileName,
  modelFileName,
  type PartRecord,
  partFileName,
  partRecordFileName,
  readPartRecord,
  writePartRecord,
} from '../modelsFolder.ts'
import { DownloadedFiles } from './DownloadedFiles.ts'
import { joinFiles } from './files.ts'
import { type PlanOptions, planTransfer, type TransferPlan } from './plan.ts'
import { Speed } from './Speed.ts'
import { hashOf, transferSegments } from './transfer.ts'
import {
  damaged,
  RangeUnsupportedError,
  StoppedError,
  TransferError,
  writeError,
} from './transferErrors.ts'

/**
 * How long a transfer may stand still, and the waits between its tries. Both go to
 * `transferSegments`, and tests can replace them.
 */
const STALL_MS = 30_000
const RETRY_DELAYS_MS = [2000, 5000, 10_000, 20_000, 30_000]

type Deps = {
  dataFolder: string
  fetch: typeof fetch
  defaultManifestUrl: () => string
  acceptedLicence: () => LocalModelLicence | null
  /** A running server holds its model file open. */
  releaseModel?: () => void
  afterInstall?: () => void
  freeSpace?: (folder: string) => Promise<number | null>
  stallMs?: number
  retryDelaysMs?: readonly number[]
  plan?: PlanOptions
}

type Job = { name: string | undefined; stop: AbortController; ended: Promise<void> }

/**
 * `start` passes through `#begin`, which makes all refusals while the caller waits, and then
 * leaves `#execute` running as a job. That transfers, verifies and installs, and reports only
 * through `#status`. `#starting` covers the time before there is a job and `#job` the time after,
 * so at most one download is in hand.
 */
export class ModelDownloader {
  readonly #deps: Deps
  readonly #files: DownloadedFiles
  readonly #speed = new Speed()
  /** Of the download in hand, or of one that failed; otherwise the disk tells. */
  #status: DownloadStatus | null = null
  #job: Job | null = null
  #starting: { name: string | undefined; started: Promise<void> } | null = null
  /**
   * Set by `#begin` before the first plan is made. `#plan` reads it, and every later plan of the
   * same job must come from the same address.
   */
  #manifestUrl = ''

  constructor(deps: Deps) {
    this.#deps = deps
    this.#files = new DownloadedFiles(deps.dataFolder)
  }

  /** A catalogue can't send another model than it lists. */
  async loadManifest(model?: ModelCatalogEntry): Promise<LocalModelManifest> {
    const manifest = await fetchManifest(this.#deps.fetch, this.#manifestUrlFor(model))
    // A built-in entry is exempt from the comparison. For others both name and size must match, or
    // the manifest is refused as a bad one.
    const isListed =
      !model || model.builtIn || (manifest.name === model.name && manifest.bytes === model.bytes)
    if (!isListed) throw new LocalModelError(502, MODEL_MESSAGES.badManifest)
    return manifest
  }

  /** A new version under the same licence isn't asked about again. */
  licenceAccepted({ name, licence }: LocalModelManifest): boolean {
    const accepted = this.#deps.acceptedLicence()
    // The version isn't compared, so an update needs no new consent. Another licence or another
    // model name does.
    return accepted?.licence === licence && accepted.modelName === name
  }

  downloadStatus(): DownloadStatus {
    const status = this.#status
    if (status) {
      const bytesPerSecond = status.state === 'downloading' ? this.#speed.perSecond() : 0
      return { ...status, bytesPerSecond }
    }
    const installed = findInstalledModel(this.#deps.dataFolder)
    // An installed model with a problem isn't ready; it falls through to whatever partial download
    // there is, or to 0 of 0.
    if (installed && !installed.problem) {
      const bytes = fileSize(installed.path) ?? 0
      return { state: 'ready', bytes, total: bytes, bytesPerSecond: 0 }
    }
    const { bytes = 0, total = 0 } = this.#files.findPartials()[0] ?? {}
    return { state: 'idle', bytes, total, bytesPerSecond: 0 }
  }

  /** What a download that goes on needs no room for again. */
  downloadedBytesByModel(): Map<string, number> {
    const sums = new Map<string, number>()
    for (const { name, bytes } of this.#files.findPartials()) {
      // Partial files of several versions of one model can lie side by side, so their bytes are
      // added up.
      sums.set(name, (sums.get(name) ?? 0) + bytes)
    }
    return sums
  }

  /** Returns once the download runs, or is refused. */
  async start(model?: ModelCatalogEntry) {
    const busy = this.#job ?? this.#starting
    // Only two different names conflict. When either side means the default model and has no name,
    // the call joins what is already under way.
    if (busy?.name !== undefined && model && busy.name !== model.name) {
      throw new LocalModelError(409, MODEL_MESSAGES.otherModelDownloading)
    }
    if (this.#job) return
    // A second call during the start waits for the same promise and gets the same refusal. `#job`
    // is set before this is cleared, so there is no moment in between when a second download could
    // slip in.
    this.#starting ??= {
      name: model?.name,
      started: this.#begin(model).finally(() => {
        this.#starting = null
      }),
    }
    await this.#starting.started
  }

  /** What has arrived stays for the next start. */
  async cancel() {
    // A start under way can't be aborted, as its job doesn't exist yet. It is waited for, and then
    // the job it made is stopped. Its refusal belongs to the caller of `start`.
    await this.#starting?.started.catch(() => {})
    if (this.#job) {
      this.#job.stop.abort()
      // Waits until the job has really ended, so that `remove` doesn't delete files that are still
      // being written.
      await this.#job.ended
    } else if (this.#status?.state === 'failed') this.#status = null
  }

  async remove() {
    await this.cancel()
    // Comes before the files are removed, because a server that still holds the model open can
    // make that fail. A file that can't be removed ends the loop, and those after it stay.
    this.#deps.releaseModel?.()
    for (const { file } of listModelFolder(this.#deps.dataFolder)) {
      await this.#files.remove(file).catch(() => {
        throw new LocalModelError(409, MODEL_MESSAGES.inUse)
      })
    }
    this.#status = null
  }

  async #begin(model?: ModelCatalogEntry) {
    const { dataFolder, freeSpace = freeDiskBytes } = this.#deps
    const manifest = await this.loadManifest(model)
    if (!this.licenceAccepted(manifest)) {
      throw new LocalModelError(409, MODEL_MESSAGES.licenceNeeded)
    }
    const { name, version, bytes } = manifest
    await mkdir(this.#files.folder, { recursive: true })
    const installed = findInstalledModel(dataFolder)
    if (
      installed &&
      !installed.problem &&
      installed.name === name &&
      installed.version === version
    ) {
      // This version is already there, so no job is made, and an old failure is no longer shown.
      this.#status = null
      return
    }

    this.#manifestUrl = this.#manifestUrlFor(model)
    const plan = this.#plan(manifest)
    // Left by a program that ended while it joined the segments: it only takes their room.
    if (plan.segments.length > 1) await this.#files.remove(partFileName(name, version))
    const kept = this.#files.keptBytes(manifest, plan)
    // The segments stay while they are joined, so for a moment the model takes its size twice.
    // With 4000 bytes in all and 1000 kept, 7000 are needed, and exactly 7000 free is still
    // refused. An unknown amount of free space, null, doesn't stop the download.
    const need = 2 * bytes - kept
    const free = await freeSpace(this.#files.folder)
    if (free !== null && free <= need) throw new LocalModelError(507, lowDiskMessage(need, free))

    // Only after the last refusal: a start that is turned down leaves the partial downloads of
    // other models as they were.
    await this.#files.discardOtherPartials(manifest)
    this.#speed.clear()
    this.#status = { state: 'downloading', bytes: kept, total: bytes, bytesPerSecond: 0 }
    const stop = new AbortController()
    // The `finally` callback runs at the earliest when this method has returned, so it can't clear
    // `#job` before it is set below.
    const ended = this.#execute(manifest, stop.signal).finally(() => {
      this.#job = null
    })
    this.#job = { name: model?.name, stop, ended }
  }

  /** Never fails: what went wrong stands in the status. */
  async #execute(manifest: LocalModelManifest, signal: AbortSignal) {
    try {
      const plan = await this.#transfer(manifest, signal)
      await this.#verifyAndInstall(manifest, plan, signal)
      this.#status = null
    } catch (error) {
      // The signal is asked first, since an abort can show up as a network or file error. Null
      // lets the status fall back to the disk, where the kept bytes appear as a download to go on
      // with.
      const isStopped = signal.aborted || error instanceof StoppedError
      this.#status = isStopped ? null : this.#failed(manifest, error)
      return
    }
    // Has its own `try`, so that an error of the callback doesn't turn an installed model into a
    // failed download.
    try {
      this.#deps.afterInstall?.()
    } catch (error) {
      console.error(error) // The model is installed all the same.
    }
  }

  async #transfer(manifest: LocalModelManifest, signal: AbortSignal): Promise<TransferPlan> {
    const plan = this.#plan(manifest)
    try {
      await this.#transferAll(manifest, plan, signal)
      return plan
    } catch (error) {
      // A server that can't send ranges gets one more try with the whole file in one piece. The
      // segments are dropped first, as their layout doesn't fit the new plan. The plan that worked
      // is returned, because the check has to know which files to read.
      if (!(error instanceof RangeUnsupportedError)) throw error
      await this.#files.discardPartial(manifest)
      const single = this.#plan(manifest, true)
      await this.#transferAll(manifest, single, signal)
      return single
    }
  }

  async #transferAll(manifest: LocalModelManifest, plan: TransferPlan, signal: AbortSignal) {
    const { name, version, sha256, bytes } = manifest
    const recordPath = join(this.#files.folder, partRecordFileName(name, version))
    // The record is read only if its bytes still count. Otherwise all leftovers go, so that no old
    // etag is sent along with a new file.
    const isKept = this.#files.keptBytes(manifest, plan) > 0
    const previous = isKept ? readPartRecord(recordPath) : null
    if (!isKept) await this.#files.discardPartial(manifest)

    const isSingle = plan.layout === 'single'
    const record: PartRecord = {
      sha256,
      bytes,
      ...(!isSingle && { layout: plan.layout }),
      ...(previous?.etag && { etag: previous.etag }),
      etags: { ...previous?.etags },
    }
    let saving = Promise.resolve()
    // One after another: two marks that arrive together must not mix in the file.
    const save = () => {
      // Copied now, because `record` may change again while this write waits for its turn.
      const asItIs = structuredClone(record)
      // An earlier failure is swallowed in the chain so that later writes are still tried. Each
      // caller is told of the failure of its own write.
      saving = saving.catch(() => {}).then(() => writePartRecord(recordPath, asItIs))
      return saving.catch((error) => {
        throw writeError(error)
      })
    }
    // Bytes present in each segment, starting with what is on disk. `onBytes` brings the new count
    // of a segment, not a difference: with 100, 40 and 0, a count of 60 for the second makes 160.
    const written = this.#files.sizesOf(plan)
    const report = () => this.#noteProgress(written.reduce((sum, count) => sum + count, 0))
    this.#speed.clear()
    report()
    await save()

    const { fetch, stallMs = STALL_MS, retryDelaysMs = RETRY_DELAYS_MS } = this.#deps
    const deps = {
      fetch,
      folder: this.#files.folder,
      stallMs,
      retryDelaysMs,
      // A single file has one etag, while segments keep theirs by index, as each is requested
      // separately.
      etagOf: (index: number) => (isSingle ? record.etag : record.etags?.[index]),
      keepEtag: (index: number, etag: string) => {
        if (isSingle) record.etag = etag
        else record.etags = { ...record.etags, [index]: etag }
        return save()
      },
      onBytes: (index: number, count: number) => {
        written[index] = count
        report()
      },
    }
    try {
      await transferSegments(plan.segments, deps, signal)
    } catch (error) {
      const isDamaged = error instanceof TransferError && error.kind === 'damaged'
      // Waits for the last write of the record before anything is discarded; a late write would
      // bring the record back after its files are gone.
      await saving.catch(() => {})
      if (isDamaged) await this.#files.discardPartial(manifest)
      throw error
    }
    // A failed write was already told to whoever called `keepEtag`, so here it only has to be
    // over.
    await saving.catch(() => {})
  }

  async #verifyAndInstall(manifest: LocalModelManifest, plan: TransferPlan, signal: AbortSignal) {
    const { name, version, bytes, sha256 } = manifest
    this.#status = { state: 'verifying', bytes, total: bytes, bytesPerSecond: 0 }
    const whole = join(this.#files.folder, partFileName(name, version))
    // With one segment the downloaded file is itself the whole, so it must survive an error to be
    // resumed. A joined file is only a copy and is removed.
    const isJoined = plan.segments.length > 1
    try {
      if (isJoined) {
        const sources = plan.segments.map(({ fileName }) => join(this.#files.folder, fileName))
        await joinFiles(sources, whole, signal).catch((error) => {
          // An abort during the joining is told as a stop, so it doesn't appear as trouble with
          // the disk.
          throw signal.aborted ? new StoppedError() : writeError(error)
        })
      }
      if ((await hashOf(whole, signal)) !== sha256) {
        // Nothing tells which part is wrong, so all of it goes, and the next start begins at 0.
        await this.#files.discardPartial(manifest)
        throw damaged()
      }
      // The last point where a cancel takes effect. After it the installation runs to its end.
      if (signal.aborted) throw new StoppedError()
      await this.#files.install(manifest, whole)
    } catch (error) {
      // The segments are enough to go on from, and it takes as much room as all of them.
      if (isJoined) await rm(whole, { force: true }).catch(() => {})
      throw error
    }
    // Older models go only once the new one is in place, so a failure before this leaves the
    // previous model usable.
    await this.#removeOtherModels(manifest)
  }

  /** One model is kept. What can't be removed now goes at the next start. */
  async #removeOtherModels({ name, version }: LocalModelManifest) {
    const kept = [modelFileName(name, version), manifestFileName(name, version)]
    const stale = listModelFolder(this.#deps.dataFolder).filter(({ file }) => !kept.includes(file))
    // Leftover segments of the same version are stale too, but no server holds them open. The
    // model is released only when files of another name or version are to go.
    if (stale.some((other) => other.name !== name || other.version !== version)) {
      this.#deps.releaseModel?.()
    }
    for (const { file } of stale) await this.#files.remove(file).catch(() => {})
  }

  #failed(manifest: LocalModelManifest, error: unknown): DownloadStatus {
    // A lost connection that could be tried again is told as an interruption. Other transfer
    // errors bring their own sentence, and anything else counts as trouble with saving.
    const isNetwork = error instanceof TransferError && error.kind === 'network' && error.retryable
    const message = error instanceof TransferError ? error.message : MODEL_MESSAGES.couldNotSave
    // Measured on disk, so the status shows 0 after a damaged download was discarded.
    const bytes = this.#files.sizesOf(this.#plan(manifest)).reduce((sum, size) => sum + size, 0)
    return {
      state: 'failed',
      bytes,
      total: manifest.bytes,
      bytesPerSecond: 0,
      error: isNetwork ? MODEL_MESSAGES.interrupted : message,
    }
  }

  #noteProgress(bytes: number) {
    this.#speed.note(bytes)
    // Replaced only while downloading, so a late count can't change the status of a check or a
    // failure.
    if (this.#status?.state === 'downloading') this.#status = { ...this.#status, bytes }
  }

  #plan(manifest: LocalModelManifest, forceSingle = false): TransferPlan {
    // `forceSingle` comes after the options, so it wins over the same setting there.
    return planTransfer(manifest, this.#manifestUrl, { ...this.#deps.plan, forceSingle })
  }

  #manifestUrlFor(model?: ModelCatalogEntry): string {
    return model?.manifestUrl ?? this.#deps.defaultManifestUrl()
  }
}
