/** Takes one piece of text; waits while its reader is busy, fails once it has gone. */
export type Sink = (text: string) => Promise<void>

type Container = { kind: 'object' | 'array'; isEmpty: boolean }

/** Writes a JSON document piece by piece, so that it is never one text. */
export class JsonTextWriter {
  readonly #sink: Sink
  readonly #flushAt: number
  readonly #open: Container[] = []
  #waiting: string[] = []
  #length = 0
  #afterKey = false

  constructor(sink: Sink, flushAt = 256 * 1024) {
    this.#sink = sink
    this.#flushAt = flushAt
  }

  beginObject() {
    this.#begin('object', '{')
  }

  beginArray() {
    this.#begin('array', '[')
  }

  key(name: string) {
    const container = this.#open.at(-1)
    if (container?.kind !== 'object' || this.#afterKey) {
      throw new Error('A key belongs in an object.')
    }
    this.#write(`${container.isEmpty ? '' : ','}${JSON.stringify(name)}:`)
    container.isEmpty = false
    this.#afterKey = true
  }

  async value(value: unknown) {
    this.#separate()
    this.#write(JSON.stringify(value) ?? 'null')
    await this.#flushIfFull()
  }

  /** A long text without anything to escape, piece by piece. */
  async plainText(pieces: Iterable<string> | AsyncIterable<string>) {
    this.#separate()
    this.#write('"')
    for await (const piece of pieces) {
      this.#write(piece)
      await this.#flushIfFull()
    }
    this.#write('"')
  }

  async end() {
    if (this.#afterKey) throw new Error('Nothing to close.')
    const container = this.#open.pop()
    if (!container) throw new Error('Nothing to close.')
    this.#write(container.kind === 'object' ? '}' : ']')
    await this.#flushIfFull()
  }

  /** Hands on what still waits: the document is complete. */
  async flush() {
    if (this.#length === 0) return
    const text = this.#waiting.join('')
    this.#waiting = []
    this.#length = 0
    await this.#sink(text)
  }

  #begin(kind: Container['kind'], bracket: string) {
    this.#separate()
    this.#write(bracket)
    this.#open.push({ kind, isEmpty: true })
  }

  #separate() {
    const container = this.#open.at(-1)
    if (this.#afterKey) this.#afterKey = false
    else if (container?.kind === 'object') {
      throw new Error('A value in an object needs its key first.')
    } else if (container) {
      if (!container.isEmpty) this.#write(',')
      container.isEmpty = false
    }
  }

  #write(text: string) {
    this.#waiting.push(text)
    this.#length += text.length
  }

  async #flushIfFull() {
    if (this.#length >= this.#flushAt) await this.flush()
  }
}

/** Writes a member that may be absent: then not even its key. */
export async function writeProperty(writer: JsonTextWriter, key: string, value: unknown) {
  if (JSON.stringify(value) === undefined) return
  writer.key(key)
  await writer.value(value)
}
