// Code between two lines of backticks or tildes. Without the second line it is no code: that
// would take in all the text below.

const OPENER = /^ {0,3}(`{3,}(?=[^`]*$)|~{3,})/

/** The sign that a fence begins with, or undefined. */
export function fenceMarker(line: string | null): string | undefined {
  return OPENER.exec(line ?? '')?.[1]
}

/**
 * How many lines the closed fence has that begins with the first line; 0 without one.
 * `lineAt` gives the lines from there on, and null where the text around them ends.
 */
export function fenceLength(lineAt: (index: number) => string | null): number {
  const marker = fenceMarker(lineAt(0))
  if (!marker) return 0
  const closer = new RegExp(`^ {0,3}${marker[0]}{${marker.length},}[ \\t]*$`)
  for (let index = 1; ; index += 1) {
    const line = lineAt(index)
    if (line === null) return 0
    if (closer.test(line)) return index + 1
  }
}

interface Fence {
  start: number
  /** Of its last line, or of its first where it isn't closed. */
  end: number
  isClosed: boolean
}

/** The fences of a text; `linesOf` gives its lines, and null for those that can't hold any. */
export function findFences(
  text: string,
  linesOf = (text: string): (string | null)[] => text.split('\n'),
): Fence[] {
  const fences: Fence[] = []
  if (!/```|~~~/.test(text)) return fences
  const lines = linesOf(text)
  // What isn't closed once has no closing line below, and neither has a longer one.
  let unclosed: Record<string, number> = {}
  for (let index = 0, start = 0; index < lines.length; ) {
    const marker = fenceMarker(lines[index])
    if (lines[index] === null) unclosed = {}
    const isHopeless = marker !== undefined && marker.length >= unclosed[marker[0]]
    const length = isHopeless ? 0 : fenceLength((offset) => lines[index + offset] ?? null)
    let end = start
    for (const next = index + Math.max(length, 1); index < next; index += 1) {
      const lineEnd = text.indexOf('\n', end)
      end = lineEnd < 0 ? text.length : lineEnd
      if (index < next - 1) end += 1
    }
    if (marker) {
      fences.push({ start, end, isClosed: length > 0 })
      if (length === 0) unclosed[marker[0]] = marker.length
    }
    start = end + 1
  }
  return fences
}

/** Whether a text ends inside a fence that isn't closed yet. */
export function hasOpenFence(text: string): boolean {
  return findFences(text).some(({ isClosed }) => !isClosed)
}
