import { parseJson } from '../../../shared/json/parseJson.ts'

/** The largest member list has a tenth of it. */
const MAX_VALUES = 250_000

/**
 * The value that a JSON text from outside holds; undefined when it holds none, or far more than
 * anybody writes. A byte-order mark before it is skipped: editors and some cloud programs leave one.
 */
export function readJson(bytes: Uint8Array, maxValues = MAX_VALUES): unknown {
  return holdsMore(bytes, maxValues) ? undefined : parseJson(new TextDecoder().decode(bytes))
}

const [QUOTE, COMMA, BACKSLASH, BRACKET, BRACE] = Buffer.from('",\\[{')

/**
 * Whether a JSON text holds more than so many values. It has to be asked before the text is parsed:
 * a list of some million lists takes gigabytes, and one that is too long ends the program.
 */
export function holdsMore(json: Uint8Array, maxValues = MAX_VALUES): boolean {
  if (json.length <= maxValues) return false
  let values = 0
  let isText = false
  for (let at = 0; at < json.length; at++) {
    const byte = json[at]
    if (byte === QUOTE) {
      isText = !isText
      // Mostly there is nothing to look at in a text. One of many escapes isn't searched again and again.
      const end = isText ? json.indexOf(QUOTE, at + 1) : -1
      if (end > at && json[end - 1] !== BACKSLASH) at = end - 1
    } else if (isText) at += byte === BACKSLASH ? 1 : 0
    else if (byte === COMMA || byte === BRACKET || byte === BRACE) {
      if (++values > maxValues) return true
    }
  }
  return false
}
