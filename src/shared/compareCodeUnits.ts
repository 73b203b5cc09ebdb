/** Orders texts by their code units: alike on every computer, whatever its language. */
export function compareCodeUnits(a: string, b: string): number {
  if (a === b) return 0
  return a < b ? -1 : 1
}
