/**
 * The local model's server answers one request after the other. Here they wait for their turn, so
 * that the time limit of each begins with it.
 */
import type { TimeoutHold } from './timeouts.ts'

let last: Promise<unknown> = Promise.resolve()

/** A `fetch` that takes its turn until the answer was read or dropped. */
export function inTurn(fetchNow: typeof fetch, waiting: TimeoutHold): typeof fetch {
  return async (input, init) => {
    const ended = Promise.withResolvers<void>()
    const before = last
    last = before.then(() => ended.promise)
    try {
      await waiting.during(() => untilAborted(before, init?.signal))
      const response = await fetchNow(input, init)
      return whenRead(response, init?.signal, ended.resolve)
    } catch (error) {
      ended.resolve()
      throw error
    }
  }
}

async function untilAborted(work: Promise<unknown>, signal: AbortSignal | null | undefined) {
  signal?.throwIfAborted()
  const stopped = Promise.withResolvers<never>()
  const stop = () => stopped.reject(signal?.reason)
  signal?.addEventListener('abort', stop)
  try {
    await Promise.race([work, stopped.promise])
  } finally {
    signal?.removeEventListener('abort', stop)
  }
}

function whenRead(
  response: Response,
  signal: AbortSignal | null | undefined,
  onEnd: () => void,
): Response {
  if (!response.body) {
    onEnd()
    return response
  }
  signal?.addEventListener('abort', onEnd, { once: true })
  const reader = response.body.getReader()
  const body = new ReadableStream<Uint8Array>({
    async pull(controller) {
      try {
        const { done, value } = await reader.read()
        if (!done) return controller.enqueue(value)
        onEnd()
        controller.close()
      } catch (error) {
        onEnd()
        controller.error(error)
      }
    },
    cancel(reason) {
      onEnd()
      return reader.cancel(reason)
    },
  })
  const { status, statusText, headers } = response
  return new Response(body, { status, statusText, headers })
}
