import { parseJson } from '../../../shared/json/parseJson.ts'

/**
 * The value that a JSON file from outside holds; undefined when it holds none. A byte-order
 * mark before the text is skipped: editors and some cloud programs leave one.
 */
export function readJson(bytes: Uint8Array): unknown {
  return parseJson(new TextDecoder().decode(bytes))
}
