/** The files of models that are being downloaded, and how a whole one takes its place. */

import { rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { LocalModelManifest } from '../manifests.ts'
import {
  fileSize,
  isPartialFile,
  listModelFolder,
  manifestFileName,
  modelFileName,
  modelsDir,
  partFileName,
  partRecordFileName,
  readPartRecord,
  retryWhileBusy,
  segmentFileName,
} from '../modelsFolder.ts'
import { layoutSegmentCount, type TransferPlan } from './plan.ts'
import { writeError } from './transferErrors.ts'

type PartialDownload = { name: string; bytes: number; total: number }

/**
 * The folder itself is the state: sizes and records are read from disk at each call, so a download
 * can go on after a restart.
 */
export class DownloadedFiles {
  readonly folder: string
  readonly #dataFolder: string

  constructor(dataFolder: string) {
    this.folder = modelsDir(dataFolder)
    this.#dataFolder = dataFolder
  }

  /** How much of each segment is there. */
  sizesOf({ segments }: TransferPlan): number[] {
    // A segment that isn't there yet counts as 0, in the order of the plan.
    return segments.map(({ fileName }) => fileSize(join(this.folder, fileName)) ?? 0)
  }

  /** Puts a model that is whole and checked where the server looks for it. */
  async install(manifest: LocalModelManifest, whole: string) {
    const { name, version } = manifest
    const path = (fileName: string) => join(this.folder, fileName)
    try {
      const saved = `${JSON.stringify(manifest, null, 2)}\n`
      // The manifest comes first and the rename last, so the model never stands under its final
      // name before its manifest was written.
      await writeFile(path(manifestFileName(name, version)), saved)
      const move = () => rename(whole, path(modelFileName(name, version)))
      await retryWhileBusy(move)
    } catch (error) {
      throw writeError(error)
    }
  }

  async discardOtherPartials({ name }: LocalModelManifest) {
    for (const other of listModelFolder(this.#dataFolder)) {
      if (other.name === name || !isPartialFile(other.file)) continue
      // Only room is at stake, so a file that can't be removed doesn't hold up the new download.
      await this.remove(other.file).catch(() => {})
    }
  }

  async discardPartial({ name, version }: LocalModelManifest) {
    for (const other of listModelFolder(this.#dataFolder)) {
      const isOwn = other.name === name && other.version === version && isPartialFile(other.file)
      // Unlike above, a failure is passed on: leftovers of this very version would be taken for
      // progress.
      if (isOwn) await this.remove(other.file)
    }
  }

  /** Nothing counts that was fetched of another file, or in another way. */
  keptBytes({ name, version, sha256, bytes }: LocalModelManifest, plan: TransferPlan): number {
    // The record must name the same hash, size and layout. One without a layout is from a download
    // in a single piece.
    const record = readPartRecord(join(this.folder, partRecordFileName(name, version)))
    const fits =
      record?.sha256 === sha256 &&
      record.bytes === bytes &&
      (record.layout ?? 'single') === plan.layout
    if (!fits) return 0
    const sizes = this.sizesOf(plan)
    // A segment longer than planned can't be part of this file, so everything counts as 0. Three
    // segments of 100 bytes with 100, 40 and 0 there give 140; with 120 in the first they give 0.
    if (plan.segments.some(({ length }, index) => sizes[index]! > length)) return 0
    return sizes.reduce((sum, size) => sum + size, 0)
  }

  /** Downloads that could go on, of the newest version first. */
  findPartials(): PartialDownload[] {
    const records = listModelFolder(this.#dataFolder)
      .filter(({ file }) => file.endsWith('.part.json'))
      .sort((a, b) => b.version - a.version)
    return records.flatMap(({ file, name, version }) => {
      const record = readPartRecord(join(this.folder, file))
      if (!record) return []
      // The files are worked out from the record alone, as no manifest is at hand here.
      const files = record.layout
        ? Array.from({ length: layoutSegmentCount(record.layout) }, (_, index) =>
            segmentFileName(name, version, index),
          )
        : [partFileName(name, version)]
      const sizes = files.map((fileName) => fileSize(join(this.folder, fileName)))
      const bytes = sizes.reduce<number>((sum, size) => sum + (size ?? 0), 0)
      // At least one file must exist, even an empty one, and together they may not exceed the
      // recorded size. Otherwise there is nothing to go on from.
      const isThere = sizes.some((size) => size !== null) && bytes <= record.bytes
      return isThere ? [{ name, bytes, total: record.bytes }] : []
    })
  }

  remove(fileName: string): Promise<void> {
    // With `force`, a file that is already gone counts as removed.
    const remove = () => rm(join(this.folder, fileName), { force: true })
    return retryWhileBusy(remove)
  }
}
