/** The whole number that a text begins with, up to the highest limit; 0 when it is none. */
export function readLimit(text: string, max: number): number {
  const limit = Number.parseInt(text, 10)
  return limit > 0 ? Math.min(limit, max) : 0
}
