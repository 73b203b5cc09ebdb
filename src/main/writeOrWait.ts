import { once } from 'node:events'
import type { Writable } from 'node:stream'

/** Writes one piece of something long, and waits while its reader is slower than we are. */
export async function writeOrWait(stream: Writable, piece: string | Uint8Array) {
  if (stream.closed || stream.destroyed || stream.writableEnded) throw readerGone()
  if (stream.write(piece)) return
  const listening = new AbortController()
  try {
    const { signal } = listening
    const closed = once(stream, 'close', { signal }).then(() => Promise.reject(readerGone()))
    await Promise.race([once(stream, 'drain', { signal }), closed])
  } finally {
    listening.abort()
  }
}

const readerGone = () => new Error('The reader went away.')
