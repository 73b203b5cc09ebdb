/** What changed between two texts, line by line. */

export interface DiffLine {
  kind: 'same' | 'removed' | 'added'
  text: string
}

/** More would freeze the page: then the old lines come first, and the new ones after. */
const MAX_PLACES = 4_000_000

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
  const detours = findDetours(old, next)
  if (!detours) return [...old.map(removed), ...next.map(added)]
  const surplus = old.length - next.length
  let detoursLeft = detours.length - 1
  const lines: DiffLine[] = []
  let [i, j] = [0, 0]
  while (i < old.length && j < next.length) {
    const diagonal = surplus - i + j
    const leftAfterRemoval = diagonal > surplus ? detoursLeft - 1 : detoursLeft
    if (old[i] === next[j]) {
      lines.push(same(old[i]!))
      i += 1
      j += 1
    } else if (detours[leftAfterRemoval]?.(diagonal - 1, old.length - i - 1)) {
      lines.push(removed(old[i]!))
      i += 1
      detoursLeft = leftAfterRemoval
    } else {
      lines.push(added(next[j]!))
      j += 1
      if (diagonal < surplus) detoursLeft -= 1
    }
  }
  return [...lines, ...old.slice(i).map(removed), ...next.slice(j).map(added)]
}

/**
 * Looks for the shortest way from the end of both texts to their beginning: what that costs goes by
 * what differs, not by the length. A place on the way is how many old parts have been passed, and on
 * which diagonal: how many more than new ones. A detour leads away from the diagonal of the beginning,
 * and back. For none, one and so on up to those that are needed, gives whether a place can be reached.
 */
function findDetours(old: readonly string[], next: readonly string[]) {
  const surplus = old.length - next.length
  const reached = new Int32Array(old.length + next.length + 3).fill(-1)
  const at = (diagonal: number) => diagonal + next.length + 1
  function goOn(diagonal: number) {
    let passed = Math.max(reached[at(diagonal - 1)]! + 1, reached[at(diagonal + 1)]!)
    while (
      passed < old.length &&
      passed - diagonal < next.length &&
      old.at(-1 - passed) === next.at(-1 - passed + diagonal)
    ) {
      passed += 1
    }
    reached[at(diagonal)] = passed
  }

  const found: ((diagonal: number, passed: number) => boolean)[] = []
  let places = 0
  while (reached[at(surplus)] !== old.length) {
    const first = Math.min(0, surplus) - found.length
    const last = Math.max(0, surplus) + found.length
    places += last - first + 1
    if (places > MAX_PLACES) return null
    for (let diagonal = first; diagonal < surplus; diagonal += 1) goOn(diagonal)
    for (let diagonal = last; diagonal >= surplus; diagonal -= 1) goOn(diagonal)
    const ends = reached.slice(at(first), at(last) + 1)
    found.push((diagonal, passed) => ends[diagonal - first]! >= passed)
  }
  return found
}

function splitLines(text: string, ignoreBlankLines: boolean): string[] {
  if (text === '') return []
  const lines = text.split(/\r\n?|\n/)
  return ignoreBlankLines ? lines.filter((line) => line.trim() !== '') : lines
}

const same = (text: string): DiffLine => ({ kind: 'same', text })
const removed = (text: string): DiffLine => ({ kind: 'removed', text })
const added = (text: string): DiffLine => ({ kind: 'added', text })
