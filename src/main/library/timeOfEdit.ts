const DAY_MS = 24 * 60 * 60 * 1000

/**
 * When an item was edited is later than its last change, also where a computer whose clock is ahead made that:
 * by these times, forms and lists tell which of two states is the newer one. What is dated days ahead is only
 * wrong, and an edit puts it right.
 */
export function timeOfEdit(last: string, now = new Date().toISOString()): string {
  const lastMs = Date.parse(last)
  const ahead = lastMs - Date.parse(now)
  return ahead >= 0 && ahead < DAY_MS ? new Date(lastMs + 1).toISOString() : now
}
