/** What changed between two texts, line by line. */

export interface DiffLine {
  kind: 'same' | 'removed' | 'added'
  text: string
}

/** A larger table would freeze the page: then the old lines come first, and the new ones after. */
const MAX_TABLE_CELLS = 4_000_000

export function diffLines(
  before: string,
  after: string,
  { ignoreBlankLines = false }: { ignoreBlankLines?: boolean } = {},
): DiffLine[] {
  return diffParts(splitLines(before, ignoreBlankLines), splitLines(after, ignoreBlankLines))
}

/** The same for texts that are in other parts than lines. */
export function diffParts(old: readonly string[], next: readonly string[]): DiffLine[] {
  const shorter = Math.min(old.length, next.length)
  let head = 0
  while (head < shorter && old[head] === next[head]) head += 1
  let tail = 0
  while (tail < shorter - head && old.at(-1 - tail) === next.at(-1 - tail)) tail += 1
  const middle = diffMiddle(
    old.slice(head, old.length - tail),
    next.slice(head, next.length - tail),
  )
  return [
    ...old.slice(0, head).map(same),
    ...endingLate(middle, old.slice(old.length - tail).map(same)),
  ]
}

/** Of two full stops, the later came with its sentence: the last change ends where that does. */
function endingLate(middle: readonly DiffLine[], tail: readonly DiffLine[]): DiffLine[] {
  const parts = [...middle, ...tail]
  let start = middle.findLastIndex(({ kind }) => kind === 'same') + 1
  let end = middle.length
  const isOneKind = new Set(middle.slice(start).map(({ kind }) => kind)).size === 1
  while (isOneKind && parts[start]!.text === parts[end]?.text) {
    ;[parts[start], parts[end]] = [parts[end]!, parts[start]!]
    start += 1
    end += 1
  }
  return parts
}

function diffMiddle(old: readonly string[], next: readonly string[]): DiffLine[] {
  const width = next.length + 1
  const cells = (old.length + 1) * width
  if (old.length === 0 || next.length === 0 || cells > MAX_TABLE_CELLS) {
    return [...old.map(removed), ...next.map(added)]
  }
  // For each pair of places: how many lines the two rests have in common.
  const common = new Uint32Array(cells)
  const at = (i: number, j: number) => common[i * width + j]!
  for (let i = old.length - 1; i >= 0; i -= 1) {
    for (let j = next.length - 1; j >= 0; j -= 1) {
      common[i * width + j] =
        old[i] === next[j] ? at(i + 1, j + 1) + 1 : Math.max(at(i + 1, j), at(i, j + 1))
    }
  }
  const lines: DiffLine[] = []
  let [i, j] = [0, 0]
  while (i < old.length && j < next.length) {
    if (old[i] === next[j]) {
      lines.push(same(old[i]!))
      i += 1
      j += 1
    } else if (at(i + 1, j) >= at(i, j + 1)) {
      lines.push(removed(old[i]!))
      i += 1
    } else {
      lines.push(added(next[j]!))
      j += 1
    }
  }
  return [...lines, ...old.slice(i).map(removed), ...next.slice(j).map(added)]
}

function splitLines(text: string, ignoreBlankLines: boolean): string[] {
  if (text === '') return []
  const lines = text.split(/\r\n?|\n/)
  return ignoreBlankLines ? lines.filter((line) => line.trim() !== '') : lines
}

const same = (text: string): DiffLine => ({ kind: 'same', text })
const removed = (text: string): DiffLine => ({ kind: 'removed', text })
const added = (text: string): DiffLine => ({ kind: 'added', text })
