/*
 * Brings one segment's file on the disk closer to its full length with a single request. The size
 * of that file is the only record of progress: it sets the offset to ask from, the answer's status
 * decides whether to append or begin again, and the body is then written piece by piece. Errors
 * are returned along with the bytes brought, so that the caller can weigh a retry. A stall limit
 * runs beside the caller's signal and ends a request that has gone quiet.
 */
import { open, rm } from 'node:fs/promises'
import { describeNetworkError, MODEL_MESSAGES } from '../localModelError.ts'
import { fileSize } from '../modelsFolder.ts'
import type { Segment } from './plan.ts'
import {
  damaged,
  interrupted,
  RangeUnsupportedError,
  StoppedError,
  TransferError,
  writeError,
} from './transferErrors.ts'

type Attempt = {
  fetch: typeof fetch
  path: string
  /** Ends the attempt: the person, or another segment that failed. */
  signal: AbortSignal
  stallMs: number
  /** What the server said of the bytes that are here already. */
  etag: string | undefined
  keepEtag(etag: string): Promise<void>
  /** How many bytes of the segment are on the disk. */
  onBytes(count: number): void
}

/** One try to fetch the rest of a segment; gives how many bytes it brought. */
export async function fetchSegment(
  segment: Segment,
  attempt: Attempt,
): Promise<{ error?: unknown; brought: number }> {
  // Kept outside the try so that the count survives a failure halfway.
  const transfer = { brought: 0 }
  try {
    await fetchRest(segment, attempt, transfer)
    return transfer
  } catch (error) {
    // An abort from outside outranks whatever error it set off, so it is never retried as a
    // network fault.
    return { ...transfer, error: attempt.signal.aborted ? new StoppedError() : error }
  }
}

async function fetchRest(segment: Segment, attempt: Attempt, transfer: { brought: number }) {
  const { path, onBytes } = attempt
  let offset = fileSize(path) ?? 0
  // More bytes than the segment has can't be a beginning of it, so it starts again from nothing.
  if (offset > segment.length) {
    await rm(path, { force: true })
    offset = 0
  }
  onBytes(offset)
  // A complete file needs no request; a range beyond its last byte would be refused.
  if (offset === segment.length) return

  const stall = new StallLimit(attempt.stallMs)
  const signal = AbortSignal.any([attempt.signal, stall.signal])
  try {
    const response = await ask(segment, offset, attempt, signal)
    const startsAt = await readStart(response, segment, offset, path)
    if (startsAt === null) return
    if (!response.body) throw interrupted()
    const etag = response.headers.get('etag')
    // Kept before any new byte is written, so that a later attempt can name the version its bytes
    // came from.
    if (etag && (startsAt === 0 || etag !== attempt.etag)) await attempt.keepEtag(etag)
    await write(response.body, { segment, startsAt, stall, attempt, transfer })
  } catch (error) {
    // Only the timer can have aborted the stall signal by now, because end() runs afterwards. A
    // quiet line thus becomes a retryable error.
    throw stall.signal.aborted ? interrupted() : error
  } finally {
    stall.end()
  }
}

async function ask(segment: Segment, offset: number, attempt: Attempt, signal: AbortSignal) {
  const headers: Record<string, string> = {}
  if (segment.ranged) {
    const last = segment.start + segment.length - 1
    // Both ends are inclusive and count from the start of the whole file. A segment of 66,668
    // bytes from 66,668, with 30,000 there, asks for bytes=96668-133335.
    headers.Range = `bytes=${segment.start + offset}-${last}`
  } else if (offset > 0) headers.Range = `bytes=${offset}-`
  // If the file has changed since, the server should answer with all of it and not with a rest
  // that doesn't fit.
  if (offset > 0 && attempt.etag) headers['If-Range'] = attempt.etag
  try {
    return await attempt.fetch(segment.url, { headers, signal })
  } catch (error) {
    throw new TransferError('network', describeNetworkError(error), true)
  }
}

/** From which byte of the segment the answer goes on; null when nothing is left to fetch. */
async function readStart(
  response: Response,
  segment: Segment,
  offset: number,
  path: string,
): Promise<number | null> {
  const { status } = response
  if (status === 206) {
    const range = response.headers.get('content-range') ?? ''
    // An answer that starts elsewhere would leave a gap or an overlap, so the file is dropped and
    // the next attempt starts at 0.
    if (range.startsWith(`bytes ${segment.start + offset}-`)) return offset
    await response.body?.cancel()
    await rm(path, { force: true })
    throw interrupted()
  }
  // The whole file was sent, so writing starts at byte 0 even if a rest was asked for.
  if (status === 200 && !segment.ranged) return 0
  await response.body?.cancel()
  if (status === 200) throw new RangeUnsupportedError()
  // The digest decides whether it is really whole.
  if (status === 416 && offset > 0) return null
  // Timeouts, rate limits and server errors may pass; other statuses end the download at once.
  const isRetryable = status === 408 || status === 429 || status >= 500
  if (isRetryable) throw new TransferError('http', MODEL_MESSAGES.interrupted, true)
  throw new TransferError('http', MODEL_MESSAGES.blocked)
}

type Writing = {
  segment: Segment
  startsAt: number
  stall: StallLimit
  attempt: Attempt
  transfer: { brought: number }
}

async function write(
  body: ReadableStream<Uint8Array>,
  { segment, startsAt, stall, attempt, transfer }: Writing,
) {
  // Appending keeps the bytes that are there, while "w" empties the file for an answer from byte
  // 0.
  const file = await open(attempt.path, startsAt > 0 ? 'a' : 'w').catch((error) => {
    throw writeError(error)
  })
  let written = startsAt
  attempt.onBytes(written)
  try {
    for await (const piece of readBody(body)) {
      stall.restart()
      // Checked before writing, so the file never grows past its segment. This error isn't
      // retryable.
      if (written + piece.length > segment.length) throw damaged()
      await file.appendFile(piece).catch((error) => {
        throw writeError(error)
      })
      written += piece.length
      transfer.brought += piece.length
      attempt.onBytes(written)
    }
  } finally {
    await file.close()
  }
  // A body can end early without an error; what it brought stays for the next attempt.
  if (written < segment.length) throw interrupted()
}

async function* readBody(body: ReadableStream<Uint8Array>): AsyncGenerator<Uint8Array> {
  const reader = body.getReader()
  try {
    for (;;) {
      const { done, value } = await reader.read().catch(() => {
        throw interrupted()
      })
      if (done) return
      // Empty pieces are left out, so they can't restart the stall limit.
      if (value.length > 0) yield value
    }
  } finally {
    // Also reached when the writer gives up early, which ends the rest of the answer.
    await reader.cancel().catch(() => {})
  }
}

/** Ends a request from which nothing comes any more. */
class StallLimit {
  readonly #stalled = new AbortController()
  readonly #timer: NodeJS.Timeout
  readonly signal = this.#stalled.signal

  constructor(ms: number) {
    // The timer alone doesn't keep the process running.
    this.#timer = setTimeout(() => this.#stalled.abort(), ms).unref()
  }

  restart() {
    this.#timer.refresh()
  }

  /** The attempt is over; an answer that wasn't read to its end doesn't go on without it. */
  end() {
    clearTimeout(this.#timer)
    this.#stalled.abort()
  }
}
