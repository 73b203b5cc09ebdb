/** The order of the person's language. */
export function compareText(a: string, b: string): number {
  return a.localeCompare(b)
}

/** An order without a language: every capital before "a", every accented letter after "z". */
export function compareCodeUnits(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0
}
