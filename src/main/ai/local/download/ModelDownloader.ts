/**
 * Brings one model onto this computer, in the background: fetched in pieces, resumed after a stop
 * or a restart, checked, and put in the place of the model before it.
 */

import { mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { DownloadStatus } from '../../../../shared/ai/localModel.ts'
import type { LocalModelLicence } from '../../../../shared/settings/defaults.ts'
import { freeDiskBytes, lowDiskMessage } from '../hardware.ts'
import { LocalModelError, MODEL_MESSAGES } from '../localModelError.ts'
import { fetchManifest, type LocalModelManifest, type ModelCatalogEntry } from '../manifests.ts'
import {
  fileSize,
  findInstalledModel,
  isPartialFile,
  listModelFolder,
  manifestFileName,
  modelFileName,
  modelsDir,
  type PartRecord,
  partFileName,
  partRecordFileName,
  readPartRecord,
  retryWhileBusy,
  segmentFileName,
  writePartRecord,
} from '../modelsFolder.ts'
import { joinFiles } from './files.ts'
import { layoutSegmentCount, type PlanOptions, planTransfer, type TransferPlan } from './plan.ts'
import { Speed } from './Speed.ts'
import { hashOf, transferSegments } from './transfer.ts'
import {
  damaged,
  RangeUnsupportedError,
  StoppedError,
  TransferError,
  writeError,
} from './transferErrors.ts'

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
  sleep?: (ms: number, signal?: AbortSignal) => Promise<unknown>
  freeSpace?: (folder: string) => Promise<number | null>
  now?: () => number
  stallMs?: number
  retryDelaysMs?: readonly number[]
  busyDelaysMs?: readonly number[]
  plan?: PlanOptions
}

type PartialDownload = { name: string; bytes: number; total: number }
type Job = { name: string | undefined; stop: AbortController; ended: Promise<void> }

export class ModelDownloader {
  readonly #deps: Deps
  readonly #speed: Speed
  /** Of the download in hand, or of one that failed; otherwise the disk tells. */
  #status: DownloadStatus | null = null
  #job: Job | null = null
  #starting: { name: string | undefined; started: Promise<void> } | null = null
  #manifestUrl = ''

  constructor(deps: Deps) {
    this.#deps = deps
    this.#speed = new Speed(deps.now ?? Date.now)
  }

  /** A catalogue can't send another model than it lists. */
  async loadManifest(model?: ModelCatalogEntry): Promise<LocalModelManifest> {
    const manifest = await fetchManifest(this.#deps.fetch, this.#manifestUrlFor(model))
    const isListed =
      !model || model.builtIn || (manifest.name === model.name && manifest.bytes === model.bytes)
    if (!isListed) throw new LocalModelError(502, MODEL_MESSAGES.badManifest)
    return manifest
  }

  /** A new version under the same licence isn't asked about again. */
  licenceAccepted({ name, licence }: LocalModelManifest): boolean {
    const accepted = this.#deps.acceptedLicence()
    return accepted?.licence === licence && accepted.modelName === name
  }

  downloadStatus(): DownloadStatus {
    const status = this.#status
    if (status) {
      const bytesPerSecond = status.state === 'downloading' ? this.#speed.perSecond() : 0
      return { ...status, bytesPerSecond }
    }
    const installed = findInstalledModel(this.#deps.dataFolder)
    if (installed && !installed.problem) {
      const bytes = fileSize(installed.path) ?? 0
      return { state: 'ready', bytes, total: bytes, bytesPerSecond: 0 }
    }
    const { bytes = 0, total = 0 } = this.#findPartials()[0] ?? {}
    return { state: 'idle', bytes, total, bytesPerSecond: 0 }
  }

  /** What a download that goes on needs no room for again. */
  downloadedBytesByModel(): Map<string, number> {
    const sums = new Map<string, number>()
    for (const { name, bytes } of this.#findPartials()) {
      sums.set(name, (sums.get(name) ?? 0) + bytes)
    }
    return sums
  }

  /** Returns once the download runs, or is refused. */
  async start(model?: ModelCatalogEntry) {
    const busy = this.#job ?? this.#starting
    if (busy?.name !== undefined && model && busy.name !== model.name) {
      throw new LocalModelError(409, MODEL_MESSAGES.otherModelDownloading)
    }
    if (this.#job) return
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
    await this.#starting?.started.catch(() => {})
    if (this.#job) {
      this.#job.stop.abort()
      await this.#job.ended
    } else if (this.#status?.state === 'failed') this.#status = null
  }

  async remove() {
    await this.cancel()
    this.#deps.releaseModel?.()
    for (const { file } of listModelFolder(this.#deps.dataFolder)) {
      await this.#removeFile(file).catch(() => {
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
    await mkdir(this.#folder, { recursive: true })
    const installed = findInstalledModel(dataFolder)
    if (
      installed &&
      !installed.problem &&
      installed.name === name &&
      installed.version === version
    ) {
      this.#status = null
      return
    }

    this.#manifestUrl = this.#manifestUrlFor(model)
    const plan = this.#plan(manifest)
    // Left by a program that ended while it joined the segments: it only takes their room.
    if (plan.segments.length > 1) await this.#removeFile(partFileName(name, version))
    const kept = this.#keptBytes(manifest, plan)
    const need = 2 * bytes - kept
    const free = await freeSpace(this.#folder)
    if (free !== null && free <= need) throw new LocalModelError(507, lowDiskMessage(need, free))

    await this.#discardOtherPartials(manifest)
    this.#speed.clear()
    this.#status = { state: 'downloading', bytes: kept, total: bytes, bytesPerSecond: 0 }
    const stop = new AbortController()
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
      const isStopped = signal.aborted || error instanceof StoppedError
      this.#status = isStopped ? null : this.#failed(manifest, error)
      return
    }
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
      if (!(error instanceof RangeUnsupportedError)) throw error
      await this.#discardPartial(manifest)
      const single = this.#plan(manifest, true)
      await this.#transferAll(manifest, single, signal)
      return single
    }
  }

  async #transferAll(manifest: LocalModelManifest, plan: TransferPlan, signal: AbortSignal) {
    const { name, version, sha256, bytes } = manifest
    const recordPath = join(this.#folder, partRecordFileName(name, version))
    const isKept = this.#keptBytes(manifest, plan) > 0
    const previous = isKept ? readPartRecord(recordPath) : null
    if (!isKept) await this.#discardPartial(manifest)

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
      const asItIs = structuredClone(record)
      saving = saving.catch(() => {}).then(() => writePartRecord(recordPath, asItIs))
      return saving.catch((error) => {
        throw writeError(error)
      })
    }
    const written = plan.segments.map(({ fileName }) => fileSize(join(this.#folder, fileName)) ?? 0)
    const report = () => this.#noteProgress(written.reduce((sum, count) => sum + count, 0))
    this.#speed.clear()
    report()
    await save()

    const { fetch, stallMs = STALL_MS, retryDelaysMs = RETRY_DELAYS_MS } = this.#deps
    const deps = {
      fetch,
      folder: this.#folder,
      stallMs,
      retryDelaysMs,
      sleep: this.#waitUnlessStopped,
      busy: this.#busy,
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
      await saving.catch(() => {})
      if (isDamaged) await this.#discardPartial(manifest)
      throw error
    }
    await saving.catch(() => {})
  }

  async #verifyAndInstall(manifest: LocalModelManifest, plan: TransferPlan, signal: AbortSignal) {
    const { name, version, bytes, sha256 } = manifest
    this.#status = { state: 'verifying', bytes, total: bytes, bytesPerSecond: 0 }
    const whole = join(this.#folder, partFileName(name, version))
    const isJoined = plan.segments.length > 1
    try {
      if (isJoined) {
        const sources = plan.segments.map(({ fileName }) => join(this.#folder, fileName))
        await joinFiles(sources, whole, signal).catch((error) => {
          throw signal.aborted ? new StoppedError() : writeError(error)
        })
      }
      if ((await hashOf(whole, signal)) !== sha256) {
        await this.#discardPartial(manifest)
        throw damaged()
      }
      if (signal.aborted) throw new StoppedError()
      await this.#install(manifest, whole)
    } catch (error) {
      // The segments are enough to go on from, and it takes as much room as all of them.
      if (isJoined) await rm(whole, { force: true }).catch(() => {})
      throw error
    }
    await this.#removeOtherModels(manifest)
  }

  async #install(manifest: LocalModelManifest, whole: string) {
    const { name, version } = manifest
    const path = (fileName: string) => join(this.#folder, fileName)
    try {
      const saved = `${JSON.stringify(manifest, null, 2)}\n`
      await writeFile(path(manifestFileName(name, version)), saved)
      const move = () => rename(whole, path(modelFileName(name, version)))
      await retryWhileBusy(move, this.#busy.sleep, this.#busy.delays)
    } catch (error) {
      throw writeError(error)
    }
  }

  /** One model is kept. What can't be removed now goes at the next start. */
  async #removeOtherModels({ name, version }: LocalModelManifest) {
    const kept = [modelFileName(name, version), manifestFileName(name, version)]
    const stale = listModelFolder(this.#deps.dataFolder).filter(({ file }) => !kept.includes(file))
    if (stale.some((other) => other.name !== name || other.version !== version)) {
      this.#deps.releaseModel?.()
    }
    for (const { file } of stale) await this.#removeFile(file).catch(() => {})
  }

  async #discardOtherPartials({ name }: LocalModelManifest) {
    for (const other of listModelFolder(this.#deps.dataFolder)) {
      if (other.name === name || !isPartialFile(other.file)) continue
      await this.#removeFile(other.file).catch(() => {})
    }
  }

  async #discardPartial({ name, version }: LocalModelManifest) {
    for (const other of listModelFolder(this.#deps.dataFolder)) {
      const isOwn = other.name === name && other.version === version && isPartialFile(other.file)
      if (isOwn) await this.#removeFile(other.file)
    }
  }

  /** Nothing counts that was fetched of another file, or in another way. */
  #keptBytes({ name, version, sha256, bytes }: LocalModelManifest, plan: TransferPlan): number {
    const record = readPartRecord(join(this.#folder, partRecordFileName(name, version)))
    const fits =
      record?.sha256 === sha256 &&
      record.bytes === bytes &&
      (record.layout ?? 'single') === plan.layout
    if (!fits) return 0
    let sum = 0
    for (const { fileName, length } of plan.segments) {
      const size = fileSize(join(this.#folder, fileName)) ?? 0
      if (size > length) return 0
      sum += size
    }
    return sum
  }

  /** Downloads that could go on, of the newest version first. */
  #findPartials(): PartialDownload[] {
    const records = listModelFolder(this.#deps.dataFolder)
      .filter(({ file }) => file.endsWith('.part.json'))
      .sort((a, b) => b.version - a.version)
    return records.flatMap(({ file, name, version }) => {
      const record = readPartRecord(join(this.#folder, file))
      if (!record) return []
      const files = record.layout
        ? Array.from({ length: layoutSegmentCount(record.layout) }, (_, index) =>
            segmentFileName(name, version, index),
          )
        : [partFileName(name, version)]
      const sizes = files.map((fileName) => fileSize(join(this.#folder, fileName)))
      const bytes = sizes.reduce<number>((sum, size) => sum + (size ?? 0), 0)
      const isThere = sizes.some((size) => size !== null) && bytes <= record.bytes
      return isThere ? [{ name, bytes, total: record.bytes }] : []
    })
  }

  #failed(manifest: LocalModelManifest, error: unknown): DownloadStatus {
    const isNetwork = error instanceof TransferError && error.kind === 'network' && error.retryable
    const message = error instanceof TransferError ? error.message : MODEL_MESSAGES.couldNotSave
    const bytes = this.#plan(manifest).segments.reduce(
      (sum, { fileName }) => sum + (fileSize(join(this.#folder, fileName)) ?? 0),
      0,
    )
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
    if (this.#status?.state === 'downloading') this.#status = { ...this.#status, bytes }
  }

  #plan(manifest: LocalModelManifest, forceSingle = false): TransferPlan {
    return planTransfer(manifest, this.#manifestUrl, { ...this.#deps.plan, forceSingle })
  }

  #manifestUrlFor(model?: ModelCatalogEntry): string {
    return model?.manifestUrl ?? this.#deps.defaultManifestUrl()
  }

  #removeFile(fileName: string): Promise<void> {
    const remove = () => rm(join(this.#folder, fileName), { force: true })
    return retryWhileBusy(remove, this.#busy.sleep, this.#busy.delays)
  }

  #waitUnlessStopped = async (ms: number, signal: AbortSignal) => {
    const wait = this.#deps.sleep ?? ((time, stop) => sleep(time, undefined, { signal: stop }))
    await wait(ms, signal).catch(() => {})
    if (signal.aborted) throw new StoppedError()
  }

  get #busy() {
    return {
      sleep: this.#deps.sleep ?? ((ms: number) => sleep(ms)),
      delays: this.#deps.busyDelaysMs,
    }
  }

  get #folder(): string {
    return modelsDir(this.#deps.dataFolder)
  }
}
