/** Null for a text that isn't JSON: what older versions or damaged rows hold reads as nothing. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}
