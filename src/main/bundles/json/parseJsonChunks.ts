import {
  type JsonContainer,
  type JsonHandler,
  type JsonPath,
  JsonSplitter,
  JsonSyntaxError,
  parseJsonBytes,
} from '../../../shared/json/splitter.ts'
import { Pacer } from './Pacer.ts'

/** A request, a file and an unpacked stream are read alike. */
export type Bytes = AsyncIterable<Uint8Array>

/** Gives what takes the place of a value that was handed out whole. */
export type OnRow = (path: JsonPath, value: unknown) => unknown

type Options = {
  onRow?: OnRow
  /** Reads on to the end after an error, so that a request can still be answered. */
  drainOnError?: boolean
}

/** A few files of expected outputs may be in them, each of which takes some milliseconds to keep. */
const BYTES_AT_ONCE = 16 * 1024

/** The value in a stream of bytes, read one value of `maxDepth` at a time. */
export async function parseJsonChunks(
  chunks: Bytes,
  maxDepth: number,
  { onRow, drainOnError = false }: Options = {},
): Promise<unknown> {
  const assembler = new JsonAssembler(onRow)
  const splitter = new JsonSplitter(assembler, maxDepth)
  let failure: { error: unknown } | null = null
  const pace = new Pacer(true)
  for await (const chunk of chunks) {
    if (failure) continue
    try {
      for (let at = 0; at < chunk.length; at += BYTES_AT_ONCE) {
        splitter.write(chunk.subarray(at, at + BYTES_AT_ONCE))
        // Many chunks may have arrived already: to wait for them lets nobody in.
        await pace.step()
      }
    } catch (error) {
      if (!drainOnError) throw error
      failure = { error }
    }
  }
  if (failure) throw failure.error
  splitter.end()
  return assembler.result()
}

/** Puts the values of a splitter together again. */
class JsonAssembler implements JsonHandler {
  readonly #onRow: OnRow
  readonly #open: (unknown[] | Record<string, unknown>)[] = []
  #root: { value: unknown } | null = null

  constructor(onRow: OnRow = (_path, value) => value) {
    this.#onRow = onRow
  }

  open(_path: JsonPath, kind: JsonContainer) {
    this.#open.push(kind === 'array' ? [] : {})
  }

  leaf(path: JsonPath, bytes: Uint8Array[] | null) {
    this.#place(path, this.#onRow(path, parseJsonBytes(bytes ?? [])))
  }

  close(path: JsonPath) {
    this.#place(path, this.#open.pop())
  }

  result(): unknown {
    if (!this.#root) throw new JsonSyntaxError('Unexpected end of JSON input.')
    return this.#root.value
  }

  #place(path: JsonPath, value: unknown) {
    const container = this.#open.at(-1)
    if (!container) this.#root = { value }
    else if (Array.isArray(container)) container.push(value)
    else {
      // An assignment would give "__proto__" its special meaning.
      const member = { value, writable: true, enumerable: true, configurable: true }
      Object.defineProperty(container, String(path.at(-1)), member)
    }
  }
}
