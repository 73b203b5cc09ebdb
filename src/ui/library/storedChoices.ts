// Choices of how a list looks, kept on this computer. Where the store can't be used, they
// hold until the screen closes.

/** The stored text, when it is one of those allowed. */
export function readStored<Choice extends string>(
  key: string,
  allowed: readonly Choice[],
  fallback: Choice,
): Choice {
  const stored = readStoredText(key)
  return allowed.find((choice) => choice === stored) ?? fallback
}

export function writeStored(key: string, text: string) {
  try {
    localStorage.setItem(key, text)
  } catch {
    // full or switched off
  }
}

export function readStoredText(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}
