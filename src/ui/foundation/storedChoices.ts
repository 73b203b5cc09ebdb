// Small choices that this computer remembers.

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
    return null // The store is switched off.
  }
}

/** Null forgets it. */
export function writeStored(key: string, text: string | null) {
  try {
    if (text === null) localStorage.removeItem(key)
    else localStorage.setItem(key, text)
  } catch {} // It is full or switched off: the choice holds until the window closes.
}
