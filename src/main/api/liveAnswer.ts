/**
 * Answers that a model writes: as one JSON body, or as server-sent events while it writes.
 * Quitting ends them and waits, so that each can still store how it ended.
 */
import type { Response } from 'express'
import { AppError } from '../../shared/errors.ts'
import type { Listener } from '../ai/listener.ts'
import { ANSWERED } from './route.ts'

const running = new Map<AbortController, Promise<unknown>>()

/**
 * Runs `work` for the one who waits for the response. What it gives is the JSON body, or null
 * where events have told everything. A failure before the first event is answered like that
 * of any other route.
 */
export async function answerLive<Event extends { type: string }, Body extends object>(
  response: Response,
  streamed: boolean,
  work: (listener: Listener<Event>) => Promise<Body | null>,
): Promise<Body | typeof ANSWERED> {
  const gone = new AbortController()
  response.once('close', () => gone.abort())
  const answer = work({
    streamed,
    gone: gone.signal,
    send({ type, ...payload }) {
      if (!streamed || response.writableEnded || response.destroyed) return
      if (!response.headersSent) openStream(response)
      response.write(formatSseEvent(type, payload))
    },
  })
  running.set(gone, answer)
  try {
    const body = await answer
    if (body && !streamed) return body
  } catch (error) {
    // Who closed the answer needn't be told that it was stopped.
    if (!response.destroyed || error !== gone.signal.reason) throw error
  } finally {
    running.delete(gone)
  }
  response.end()
  return ANSWERED
}

/** The API must take no new requests any more. */
export async function stopLiveAnswers() {
  while (running.size > 0) {
    for (const gone of running.keys()) gone.abort(new AppError(503, 'Brindlewick is closing.'))
    await Promise.allSettled(running.values())
  }
}

function formatSseEvent(event: string, payload: object): string {
  return `event: ${event}\ndata: ${JSON.stringify(payload)}\n\n`
}

function openStream(response: Response) {
  response.writeHead(200, {
    'Content-Type': 'text/event-stream; charset=utf-8',
    'Cache-Control': 'no-cache, no-transform',
    // A proxy would hold the events back.
    'X-Accel-Buffering': 'no',
  })
}
