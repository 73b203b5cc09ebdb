import { type LocalModelManifest, modelFileUrl } from '../manifests.ts'
import { partFileName, segmentFileName } from '../modelsFolder.ts'

const RANGE_MIN_BYTES = 64 * 1024 * 1024
export const MAX_CONNECTIONS = 6

/** A piece of the model file, fetched into a file of its own. */
export type Segment = {
  index: number
  fileName: string
  url: string
  length: number
  /** Its first byte within the whole file. */
  start: number
  /** A range of the one file; any other segment is a whole file on the server. */
  ranged: boolean
  sha256?: string
}

export type TransferPlan = {
  /** "single", "parts:N" or "ranges:N"; what was fetched one way can't go on another. */
  layout: string
  segments: Segment[]
}

export type PlanOptions = {
  rangeMinBytes?: number
  rangeConnections?: number
  /** For a server that ignores ranges. */
  forceSingle?: boolean
}

export function planTransfer(
  manifest: LocalModelManifest,
  manifestUrl: string,
  options: PlanOptions = {},
): TransferPlan {
  const {
    rangeMinBytes = RANGE_MIN_BYTES,
    rangeConnections = MAX_CONNECTIONS,
    forceSingle = false,
  } = options
  const { name, version, bytes, parts = [] } = manifest
  if (parts.length > 1) {
    const segments = parts.map((part, index) => ({
      index,
      fileName: segmentFileName(name, version, index),
      url: modelFileUrl(part, manifestUrl),
      length: part.bytes,
      start: 0,
      ranged: false,
      sha256: part.sha256,
    }))
    return { layout: `parts:${parts.length}`, segments }
  }

  const url = modelFileUrl(manifest, manifestUrl)
  if (!forceSingle && rangeConnections > 1 && bytes >= rangeMinBytes) {
    const segments = splitRanges(bytes, rangeConnections).map((range, index) => ({
      ...range,
      index,
      fileName: segmentFileName(name, version, index),
      url,
      ranged: true,
    }))
    return { layout: `ranges:${rangeConnections}`, segments }
  }
  const fileName = partFileName(name, version)
  const whole = { index: 0, fileName, url, length: bytes, start: 0, ranged: false }
  return { layout: 'single', segments: [whole] }
}

/** Consecutive ranges over all bytes, the first ones a byte longer. */
export function splitRanges(total: number, count: number): { start: number; length: number }[] {
  const base = Math.floor(total / count)
  const longer = total % count
  return Array.from({ length: count }, (_, at) => ({
    start: at * base + Math.min(at, longer),
    length: base + (at < longer ? 1 : 0),
  }))
}

/** How many files a layout has on the disk. */
export function layoutSegmentCount(layout: string | undefined): number {
  const [, count] = /^(?:parts|ranges):(\d+)$/.exec(layout ?? '') ?? []
  return count === undefined ? 1 : Number(count)
}
