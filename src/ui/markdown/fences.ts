// Code between two lines of backticks or tildes. Without the second line it is no code: that
// would take in all the text below.

const OPENER = /^ {0,3}(`{3,}(?=[^`]*$)|~{3,})/

/**
 * How many lines the closed fence has that begins with the first line; 0 without one.
 * `lineAt` gives the lines from there on, and null where the text around them ends.
 */
export function fenceLength(lineAt: (index: number) => string | null): number {
  const marker = OPENER.exec(lineAt(0) ?? '')?.[1]
  if (!marker) return 0
  const closer = new RegExp(`^ {0,3}${marker[0]}{${marker.length},}[ \\t]*$`)
  for (let index = 1; ; index += 1) {
    const line = lineAt(index)
    if (line === null) return 0
    if (closer.test(line)) return index + 1
  }
}

/** Where fences begin that aren't closed. */
export function openFences(text: string): number[] {
  const found: number[] = []
  if (!/```|~~~/.test(text)) return found
  const lines = text.split('\n')
  // What isn't closed once has no closing line below, and neither has a longer one.
  const unclosed: Record<string, number> = { '`': Infinity, '~': Infinity }
  let start = 0
  for (let index = 0; index < lines.length; ) {
    const marker = OPENER.exec(lines[index])?.[1]
    const isHopeless = marker !== undefined && marker.length >= unclosed[marker[0]]
    const length = isHopeless ? 0 : fenceLength((offset) => lines[index + offset] ?? null)
    if (marker && length === 0) {
      unclosed[marker[0]] = marker.length
      found.push(start)
    }
    for (const next = index + Math.max(length, 1); index < next; index += 1) {
      start += lines[index].length + 1
    }
  }
  return found
}
