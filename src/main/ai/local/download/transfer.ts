/*
 * Works through a queue of segments with up to six workers and gives each segment as many attempts
 * as its progress earns. A segment is done when its bytes are complete and, where it has a digest,
 * when that matches. The first lasting failure aborts the shared group signal, which stops the
 * other workers and is what the caller gets to see.
 */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { retryWhileBusy } from '../modelsFolder.ts'
import { fetchSegment } from './fetchSegment.ts'
import { hashFile } from './files.ts'
import { MAX_CONNECTIONS, type Segment } from './plan.ts'
import { damaged, StoppedError, TransferError, writeError } from './transferErrors.ts'

/** An attempt that brought this much proves that the connection works. */
const MEANINGFUL_PROGRESS_BYTES = 1024 * 1024
/** Copies of one part with a wrong digest that are fetched again. */
const MAX_BAD_COPIES = 2

type TransferDeps = {
  fetch: typeof fetch
  folder: string
  stallMs: number
  retryDelaysMs: readonly number[]
  etagOf(index: number): string | undefined
  keepEtag(index: number, etag: string): Promise<void>
  onBytes(index: number, count: number): void
}

/** Fetches all segments side by side; the first that fails stops the others. */
export async function transferSegments(
  segments: readonly Segment[],
  deps: TransferDeps,
  signal: AbortSignal,
) {
  const failed = new AbortController()
  const group = AbortSignal.any([signal, failed.signal])
  const queue = [...segments]
  let failure: { error: unknown } | null = null
  const work = async () => {
    for (let next = queue.shift(); next && !group.aborted; next = queue.shift()) {
      try {
        await runSegment(next, deps, group)
      } catch (error) {
        // The abort makes the other segments fail as stopped, so only the first error is kept.
        failure ??= { error }
        failed.abort()
      }
    }
  }
  await Promise.all(Array.from({ length: Math.min(MAX_CONNECTIONS, queue.length) }, work))
  // A stop by the caller comes before any failure.
  if (signal.aborted) throw new StoppedError()
  const { error } = failure ?? ({} as { error?: unknown })
  if (failure) throw error
}

/** One segment to its end, through drops and wrong copies. */
async function runSegment(segment: Segment, deps: TransferDeps, signal: AbortSignal) {
  const { retryDelaysMs } = deps
  const path = join(deps.folder, segment.fileName)
  let fruitless = 0
  let badCopies = 0
  for (;;) {
    const { error, brought } = await fetchSegment(segment, {
      fetch: deps.fetch,
      path,
      signal,
      stallMs: deps.stallMs,
      etag: deps.etagOf(segment.index),
      keepEtag: (etag) => deps.keepEtag(segment.index, etag),
      onBytes: (count) => deps.onBytes(segment.index, count),
    })
    if (error === undefined) {
      if (!segment.sha256 || (await hashOf(path, signal)) === segment.sha256) return
      const remove = () => rm(path, { force: true })
      await retryWhileBusy(remove)
      // Progress falls back to 0 with the removed file; the next attempt fetches it whole.
      deps.onBytes(segment.index, 0)
      if (++badCopies > MAX_BAD_COPIES) throw damaged()
      continue
    }
    if (!(error instanceof TransferError && error.retryable)) throw error
    // Only attempts in a row that bring less than 1 MiB count. With five delays, the sixth such
    // attempt throws.
    fruitless = brought >= MEANINGFUL_PROGRESS_BYTES ? 0 : fruitless + 1
    if (fruitless > retryDelaysMs.length) throw error
    // The first fruitless attempt waits for the first delay, as does one that brought enough. An
    // empty list means no wait.
    await sleep(retryDelaysMs[Math.max(fruitless - 1, 0)] ?? 0, undefined, { signal }).catch(() => {
      throw new StoppedError()
    })
  }
}

/** What can't be read back is told like what can't be written. */
export async function hashOf(path: string, signal: AbortSignal): Promise<string> {
  try {
    return await hashFile(path, signal)
  } catch (error) {
    throw signal.aborted ? new StoppedError() : writeError(error)
  }
}
