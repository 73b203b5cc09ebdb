/*
 * Reads files in pieces, either into a digest or into one joined file. Both go through readPieces,
 * which looks at the signal before each read and closes its file even when the consumer stops
 * early.
 */
import { createHash } from 'node:crypto'
import { open } from 'node:fs/promises'

const HASH_BYTES = 1024 * 1024
const JOIN_BYTES = 4 * HASH_BYTES

/** The digest of a file, which is never in memory whole. */
export async function hashFile(path: string, signal: AbortSignal): Promise<string> {
  const hash = createHash('sha256')
  for await (const piece of readPieces(path, HASH_BYTES, signal)) hash.update(piece)
  return hash.digest('hex')
}

/** Copies the files one after another into the target; they stay. */
export async function joinFiles(sources: readonly string[], target: string, signal: AbortSignal) {
  const file = await open(target, 'w')
  try {
    for (const source of sources) {
      for await (const piece of readPieces(source, JOIN_BYTES, signal)) await file.writeFile(piece)
    }
  } finally {
    await file.close()
  }
}

async function* readPieces(path: string, length: number, signal: AbortSignal) {
  const file = await open(path)
  try {
    // The one buffer serves all pieces of a file, so a consumer must be done with a piece before
    // it asks for the next. Only the bytes just read are handed out, as the rest of the buffer is
    // uninitialised.
    const buffer = Buffer.allocUnsafe(length)
    for (;;) {
      signal.throwIfAborted()
      const { bytesRead } = await file.read(buffer, 0, length)
      if (bytesRead === 0) return
      yield buffer.subarray(0, bytesRead)
    }
  } finally {
    await file.close()
  }
}
