const collator = new Intl.Collator()

/** The order of the person's language. */
export const compareText = collator.compare

/** An order without a language: every capital before "a", every accented letter after "z". */
export function compareCodeUnits(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0
}
