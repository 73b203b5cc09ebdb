// What single lines are for the renderers. The text grammar knows no headings, quotes or
// rules, but it must not tear apart or join what the renderers make of them.

const HEADING = /^ {0,3}#{1,6}(?:[ \t]|$)/
const QUOTE = /^ {0,3}> ?/
const FENCE = /^ {0,3}(?:```|~~~)/
const TABLE_BORDER = /^[ \t>]*\|?(?: *:?-+:? *\|)+(?: *:?-+:? *)?$/
const TAG_LINE = /^ {0,3}<\/?[a-z][^<>]*>[ \t]*$/i

/** A row of dashes, stars or underscores: with spaces between them, it would look like a list. */
export const SEPARATOR = /^ {0,3}([-*_])(?:[ \t]*\1){2,}[ \t]*$/

/** How many columns a table has that begins with these two lines; 0 where none begins. */
export function tableColumns(header: string, border: string): number {
  return header.includes('|') && TABLE_BORDER.test(border) ? border.match(/-+/g)!.length : 0
}

/** Whether a table goes on with this line. Below its rows, text stands without an empty line, too. */
export function isTableRow(line: string): boolean {
  return line.includes('|')
}

/** Whether a line ends the block that the line before it belongs to. */
export function startsBlock(line: string, lastLine: string): boolean {
  if (QUOTE.test(line) !== QUOTE.test(lastLine)) return true
  return HEADING.test(line) || SEPARATOR.test(line)
}

/** Whether a line is a whole block, or the last line of one. */
export function endsBlock(line: string): boolean {
  return HEADING.test(line) || SEPARATOR.test(line)
}

/** Whether the next line can begin any list: below text, one has to begin with 1 and some text. */
export function allowsAnyList(line: string): boolean {
  return endsBlock(line) || QUOTE.test(line)
}

/** The text of a line of a quote; null for any other line. */
export function quotedText(line: string): string | null {
  return QUOTE.test(line) ? line.replace(QUOTE, '') : null
}

/**
 * Whether a line ends a list although it isn't indented like the list's text: a heading or
 * closing tag doesn't belong to the last entry.
 */
export function endsList(line: string): boolean {
  return startsBlock(line, '') || FENCE.test(line) || TAG_LINE.test(line)
}

/** What a list, a table, code or a link's address begins with, and what stands below a heading. */
const LAYOUT_START = /^(?:[ \t|<]|[-=:| \t]+$|(?:[-+*]|\d{1,9}[.)])(?:[ \t]|$)|\[[^\]]+\]:)/

/** Whether a line is mere text, whatever stands above and below it. */
export function isPlainLine(line: string): boolean {
  return !endsList(line) && !LAYOUT_START.test(line)
}

/** Whether a text ends like a sentence: where it is indented, too, it is no code. */
export function endsSentence(text: string): boolean {
  return /[.!?…]["'“”‘’«»)]*\s*$/.test(text)
}

/**
 * Which signs before lines say what is new and gone, or gained and lost. In a list, a single line such as
 * "+ 10 % for guests" is none of its entries.
 */
export function signsOfChange(text: string): string {
  const lines = text.match(/^(?:-(?!-)|\+(?!\d)).*/gm) ?? []
  const signs = lines.map(([sign]) => sign).join('')
  if (!signs.includes('-') || !signs.includes('+')) return ''
  const isList = /^(?:--+\+-*|-\+-+)$/.test(signs) && !lines.every((line) => /\p{Sc}/u.test(line))
  return isList ? '+' : '-+*'
}
