/** The order of the person's language. */
export function compareText(a: string, b: string): number {
  return a.localeCompare(b)
}
