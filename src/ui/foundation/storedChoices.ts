// Small choices that this computer remembers. Where the store can't be used (it is full, or
// switched off), they hold until the window closes.

/** The stored text, when it is one of those allowed. */
export function readStored<Choice extends string>(
  key: string,
  allowed: readonly Choice[],
  fallback: Choice,
): Choice {
  const stored = readStoredText(key)
  return allowed.find((choice) => choice === stored) ?? fallback
}

export function readStoredText(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

/** Null forgets it. */
export function writeStored(key: string, text: string | null) {
  try {
    if (text === null) localStorage.removeItem(key)
    else localStorage.setItem(key, text)
  } catch {}
}
