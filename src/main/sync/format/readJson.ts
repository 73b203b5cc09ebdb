/**
 * The value that a JSON file from outside holds; undefined when it holds none. A byte-order
 * mark before the text is skipped: editors and some cloud programs leave one.
 */
export function readJson(bytes: Uint8Array): unknown {
  return readJsonText(new TextDecoder().decode(bytes))
}

export function readJsonText(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
