// Which way the lines of a text run that has Arabic or Hebrew in it. The window finds that by itself, but
// below a line in Arabic it would turn around the numbers that another begins with. Other programs
// go by what they are told, and put full stops and the parts of a phone number at the wrong end.

/** Hebrew, Arabic and their neighbours: to look for scripts by name takes ten times as long. */
const SCRIPT = /[\u0590-\u08ff\u200f\ufb1d-\ufdff\ufe70-\ufefc]/
const LISTS = 'ul, ol, blockquote, table'
const TEXTS = 'p, h1, h2, h3, h4, h5, h6, th, td'

export const hasRightToLeft = (text: string) => SCRIPT.test(text)

export function setDirections(text: Element, isCopy: boolean) {
  markTurnedLines(text)
  for (const element of isCopy ? text.querySelectorAll(`${TEXTS}, ${LISTS}`) : []) {
    const direction = directionOf(element.textContent)
    if (direction === 'rtl' || ((direction || element.matches(TEXTS)) && isInRtl(element))) {
      element.setAttribute('dir', direction ?? 'ltr')
    }
  }
  for (const element of text.querySelectorAll(`li, ${TEXTS}`)) {
    const around = isInRtl(element) ? 'rtl' : 'ltr'
    for (const [index, line] of linesOf(element).entries()) {
      const words = wordsOf(line)
      const dir = directionOf(words) ?? 'ltr'
      // In a copy, lines with tabs become columns.
      const isTurned = isCopy ? dir !== around && !words.includes('\t') : dir === 'ltr' && index > 0
      const isMarked = line[0] instanceof HTMLElement && line[0].dir !== ''
      if (!isTurned || isMarked || !words.trim()) continue
      const span = Object.assign(document.createElement('span'), { dir })
      line[0].before(span)
      span.append(...line)
    }
  }
}

/**
 * A name or a foreign term at its start doesn't turn a line around: an unseen mark stands before it. Where
 * most is written from left to right, some words behind a name, as in a form or glossary, aren't enough.
 */
function markTurnedLines(text: Element) {
  const lines = Array.from(text.querySelectorAll(`li, ${TEXTS}`), linesOf).flat()
  const least = rightToLeftShare(lines.flat()) > 0.5 ? 0.5 : 0.8
  for (const line of lines) {
    const isTurned = directionOf(wordsOf(line)) === 'ltr' && rightToLeftShare(line) >= least
    if (isTurned) line[0].before('\u200f')
  }
}

/** An address that is copied from the beginning of a line would be another one with it. */
export const withoutMarks = (copied: string) => copied.replace(/(^|>)\u200f/gm, '$1')

/** Of the words, but for those of code. */
function rightToLeftShare(nodes: readonly ChildNode[]): number {
  const texts = nodes.map((node) => (node.nodeName === 'CODE' ? '' : node.textContent!))
  const words = texts
    .join(' ')
    .split(/\s+/)
    .filter((word) => /\p{L}/u.test(word))
  return words.filter(hasRightToLeft).length / words.length
}

const wordsOf = (line: ChildNode[]) => line.map(({ textContent }) => textContent).join('')

/** That of its first letter, or of a mark before it. */
export function directionOf(text: string): 'rtl' | 'ltr' | null {
  const letter = /[\p{L}\u200e\u200f]/u.exec(text)?.[0]
  return letter ? (SCRIPT.test(letter) ? 'rtl' : 'ltr') : null
}

const isInRtl = (element: Element) => element.closest('[dir]')?.getAttribute('dir') === 'rtl'

/** What stands in an element itself, line by line. */
function linesOf(element: Element): ChildNode[][] {
  const lines: ChildNode[][] = [[]]
  for (const node of element.childNodes) {
    if (node instanceof Element && node.matches(`br, pre, ${LISTS}, ${TEXTS}`)) lines.push([])
    else lines.at(-1)!.push(node)
  }
  return lines
}
