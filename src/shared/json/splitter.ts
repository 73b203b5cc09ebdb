// Walks a JSON document byte by byte, however it is cut into chunks, and hands out the bytes of
// each value at one depth, so that no file has to be one text. A chunk may end inside a key, an
// escape, a number or a character.

export class JsonSyntaxError extends Error {
  constructor(message = 'Not valid JSON.') {
    super(message)
    this.name = 'JsonSyntaxError'
  }
}

export type JsonContainer = 'object' | 'array'

/** Keys and indexes from the root. It changes as the walk goes on: copy it to keep it. */
export type JsonPath = readonly (string | number)[]

export type JsonHandler = {
  open?(path: JsonPath, kind: JsonContainer): void
  close?(path: JsonPath, kind: JsonContainer): void
  /** A whole value: its bytes in pieces, or null when `wantLeaf` declined them. */
  leaf(path: JsonPath, bytes: Uint8Array[] | null, length: number): void
  wantLeaf?(path: JsonPath): boolean
}

const QUOTE = 34
const COMMA = 44
const COLON = 58
const OPEN_BRACKET = 91
const BACKSLASH = 92
const CLOSE_BRACKET = 93
const OPEN_BRACE = 123
const CLOSE_BRACE = 125
const BOM = [239, 187, 191]

type Expected =
  | 'value'
  | 'first element or close'
  | 'first key or close'
  | 'key'
  | 'colon'
  | 'comma or close'
  | 'nothing'

/** A key or a value that is being copied, or only counted. */
type Taken = {
  kind: 'key' | 'string' | 'scalar' | 'container'
  pieces: Uint8Array[] | null
  length: number
  /** Open brackets. */
  depth: number
  inString: boolean
  escaped: boolean
}

export class JsonSplitter {
  readonly #handler: JsonHandler
  readonly #maxDepth: number
  readonly #path: (string | number)[] = []
  readonly #containers: JsonContainer[] = []
  #expected: Expected = 'value'
  #taken: Taken | null = null
  /** Bytes of the mark at the start that have been seen; null once the start is passed. */
  #mark: number | null = 0

  /** Containers above `maxDepth` are opened; every other value is handed out whole. */
  constructor(handler: JsonHandler, maxDepth: number) {
    this.#handler = handler
    this.#maxDepth = maxDepth
  }

  write(chunk: Uint8Array) {
    let at = this.#mark === null ? 0 : this.#skipMark(chunk)
    while (at < chunk.length) {
      if (this.#taken) {
        at = this.#take(this.#taken, chunk, at)
        continue
      }
      const byte = chunk[at]
      if (isSpace(byte)) at++
      // A value or key begins with its first byte, which is then copied with it.
      else if (!this.#readStructure(byte)) at++
    }
  }

  end() {
    // A number at the root has no byte after it that would end it.
    if (this.#taken?.kind === 'scalar') this.#finish(this.#taken)
    if (this.#expected !== 'nothing') throw new JsonSyntaxError('Unexpected end of JSON input.')
  }

  #skipMark(chunk: Uint8Array): number {
    let at = 0
    while (at < chunk.length && this.#mark !== null) {
      if (chunk[at] === BOM[this.#mark]) {
        at++
        this.#mark = this.#mark === 2 ? null : this.#mark + 1
      } else if (this.#mark > 0) {
        throw new JsonSyntaxError()
      } else {
        this.#mark = null
      }
    }
    return at
  }

  /** True when the byte begins a key or a value that is taken whole. */
  #readStructure(byte: number): boolean {
    switch (this.#expected) {
      case 'first element or close':
        if (byte === CLOSE_BRACKET) return this.#close('array')
        return this.#startValue(byte)
      case 'value':
        return this.#startValue(byte)
      case 'first key or close':
        if (byte === CLOSE_BRACE) return this.#close('object')
        return this.#startKey(byte)
      case 'key':
        return this.#startKey(byte)
      case 'colon':
        if (byte !== COLON) throw new JsonSyntaxError()
        this.#expected = 'value'
        return false
      case 'comma or close':
        return this.#endMember(byte)
      case 'nothing':
        throw new JsonSyntaxError('Unexpected data after the end of the JSON value.')
    }
  }

  #startKey(byte: number): boolean {
    if (byte !== QUOTE) throw new JsonSyntaxError()
    this.#taken = take('key', true)
    return true
  }

  #startValue(byte: number): boolean {
    const opens = byte === OPEN_BRACE || byte === OPEN_BRACKET
    if (opens && this.#containers.length < this.#maxDepth) {
      const kind = byte === OPEN_BRACE ? 'object' : 'array'
      this.#handler.open?.(this.#path, kind)
      this.#containers.push(kind)
      if (kind === 'array') this.#path.push(0)
      this.#expected = kind === 'array' ? 'first element or close' : 'first key or close'
      return false
    }
    const kind = opens ? 'container' : byte === QUOTE ? 'string' : 'scalar'
    if (kind === 'scalar' && !startsScalar(byte)) throw new JsonSyntaxError()
    this.#taken = take(kind, this.#handler.wantLeaf?.(this.#path) ?? true)
    return true
  }

  #endMember(byte: number): false {
    const kind = this.#containers.at(-1)
    if (byte === COMMA) {
      const last = this.#path.pop()
      if (kind === 'array') this.#path.push(Number(last) + 1)
      this.#expected = kind === 'array' ? 'value' : 'key'
      return false
    }
    if (byte !== (kind === 'array' ? CLOSE_BRACKET : CLOSE_BRACE)) throw new JsonSyntaxError()
    if (kind === 'object') this.#path.pop()
    return this.#close(kind === 'array' ? 'array' : 'object')
  }

  #close(kind: JsonContainer): false {
    if (kind === 'array') this.#path.pop()
    this.#containers.pop()
    this.#handler.close?.(this.#path, kind)
    this.#valueEnded()
    return false
  }

  #valueEnded() {
    this.#expected = this.#containers.length === 0 ? 'nothing' : 'comma or close'
  }

  /** Copies as much of the key or value as this chunk has; gives where to go on. */
  #take(taken: Taken, chunk: Uint8Array, from: number): number {
    const end = taken.kind === 'scalar' ? endOfScalar(chunk, from) : endOfText(taken, chunk, from)
    const stop = end ?? chunk.length
    taken.length += stop - from
    taken.pieces?.push(chunk.subarray(from, stop))
    if (end !== null) this.#finish(taken)
    return stop
  }

  #finish(taken: Taken) {
    this.#taken = null
    if (taken.kind === 'key') {
      const key = parseJsonBytes(taken.pieces ?? [])
      this.#path.push(String(key))
      this.#expected = 'colon'
      return
    }
    this.#handler.leaf(this.#path, taken.pieces, taken.length)
    this.#valueEnded()
  }
}

/** The value in pieces of bytes, which may part a character. */
export function parseJsonBytes(pieces: readonly Uint8Array[]): unknown {
  const decoder = new TextDecoder('utf-8', { ignoreBOM: true })
  const text = pieces.map((piece) => decoder.decode(piece, { stream: true })).join('')
  try {
    return JSON.parse(text + decoder.decode())
  } catch {
    throw new JsonSyntaxError()
  }
}

function take(kind: Taken['kind'], wanted: boolean): Taken {
  const pieces = wanted ? [] : null
  return { kind, pieces, length: 0, depth: 0, inString: false, escaped: false }
}

function endOfScalar(chunk: Uint8Array, from: number): number | null {
  for (let at = from; at < chunk.length; at++) {
    const byte = chunk[at]
    const ends = byte === COMMA || byte === CLOSE_BRACE || byte === CLOSE_BRACKET
    if (ends || isSpace(byte)) return at
  }
  return null
}

/** Behind the quote or bracket that ends a key, a string or a container. */
function endOfText(taken: Taken, chunk: Uint8Array, from: number): number | null {
  for (let at = from; at < chunk.length; at++) {
    const byte = chunk[at]
    if (taken.inString) {
      if (taken.escaped) taken.escaped = false
      else if (byte === BACKSLASH) taken.escaped = true
      else if (byte === QUOTE) {
        taken.inString = false
        if (taken.depth === 0) return at + 1
      }
    } else if (byte === QUOTE) {
      taken.inString = true
    } else if (byte === OPEN_BRACE || byte === OPEN_BRACKET) {
      taken.depth++
    } else if (byte === CLOSE_BRACE || byte === CLOSE_BRACKET) {
      taken.depth--
      if (taken.depth === 0) return at + 1
    }
  }
  return null
}

function isSpace(byte: number): boolean {
  return byte === 32 || byte === 10 || byte === 13 || byte === 9
}

/** A digit, "-", or the first letter of true, false or null. */
function startsScalar(byte: number): boolean {
  return (byte >= 48 && byte <= 57) || byte === 45 || byte === 116 || byte === 102 || byte === 110
}
