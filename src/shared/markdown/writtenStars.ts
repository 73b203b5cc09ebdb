// Stars and underscores in documents, chat replies and what is pasted. Who writes these puts no backslashes,
// as the block editor does. So those in formulas, blanks and names are told by what stands beside them.

import MarkdownIt, { type MarkdownIt as Parser } from 'markdown-it'
import { allowEastAsianEmphasis } from './eastAsianEmphasis.ts'

/** As much of the text beside them as tells what they are. */
const CONTEXT = 40

export function readWrittenStars({ inline }: Parser): void {
  inline.State = class extends inline.State {
    override scanDelims(start: number, canSplitWord: boolean) {
      const found = super.scanDelims(start, canSplitWord)
      if (this.src[start] === '~') return found
      const end = start + found.length
      const signs = this.src.slice(start, end)
      const before = this.src.slice(Math.max(start - CONTEXT, 0), start)
      const after = this.src.slice(end, end + CONTEXT)
      const isAlone = ALONE.test(before.slice(-2) + signs + after.slice(0, 2))
      const isInWord = IN_WORD.test(before.slice(-1) + after.slice(0, 1))
      return {
        ...found,
        can_open:
          found.can_open &&
          !isAlone &&
          !BEHIND_NAME.test(before + signs) &&
          !NAME.test(signs + after) &&
          !BLANK.test(signs + after) &&
          (!isInWord || beginsInWord(signs, after)),
        can_close:
          found.can_close &&
          !isAlone &&
          !/\p{Ps}\.?$/u.test(before) &&
          (!isInWord || endsInWord(before, signs, after)),
      }
    }
  }
}

/** In -*-, "*", src/*.ts and <a>_<b>, where a comment begins, and a line to write on. */
const ALONE = /(?<!\S)\/\*|([-_"'])\*\1|\/\*\.\w|>_+<|_{4}/
/** (a+b)*h, [^.]*x, (.*?), a mailing's *|NAME|*, @_anna_, ^_^ */
const BEHIND_NAME = /(?:[)\]^]|(?<!\.)\.|\*\|[A-Z][^*|]*\|)\*$|[@^]_+$/
// *.txt, but not *.env*, **/*.js, "SELECT *, a", the end of a comment, __init__, (*)
const NAME =
  /^(?:\*(?:\.[a-z](?![\w.()-]*\*)|[,;?|]|\+[^\s\d]|\/(?!\w))|\*\*\/(?:[^\s*]*\/)?\*|__(?:init|main|name|[a-z]+_\w+)__|[*_]+\p{Pe})/u
/** Signs alone, such as __/__ and *-*, but for "press **+**" and the omission in "he *[…]* left". */
const BLANK = /^(?:_{2,}|\*|\*{3,})(?![[(][^*]+[\])]\*)[^\p{L}\p{N}*_]+[*_]+(?![\p{L}\p{N}*_])/u

/** Chinese, for one, has no spaces between words. */
const IN_WORD = /^[\p{sc=Latn}\p{sc=Grek}\p{sc=Cyrl}\p{Nd}]{2}$/u

/** ge**lau**fen and Δ*t*, but not Schüler*innen, 60*40 or x**2 */
function beginsInWord(signs: string, after: string): boolean {
  const [, end, next] = /^\p{L}+(\*+)([\p{L}\p{N}]?)/u.exec(after) ?? []
  return end === signs && (signs === '**' || !next)
}

/** **Note**s and the *n*th */
function endsInWord(before: string, signs: string, after: string): boolean {
  if (/^\d/.test(after)) return false
  return signs !== '*' || /(?<![\p{L}\p{N}*])\*[\p{L}\p{N}]+$/u.test(before)
}

const parser = new MarkdownIt('zero').enable('emphasis')
allowEastAsianEmphasis(parser)
readWrittenStars(parser)

/** Where bold and italic words begin and end, and how many signs stand at either end. */
export function findEmphasis(text: string) {
  const found: { start: number; end: number; width: number }[] = []
  const open: number[] = []
  let position = 0
  for (const { content, markup, nesting } of parser.parseInline(text, {})[0].children!) {
    if (nesting > 0) open.push(position)
    position += nesting === 0 ? content.length : markup.length
    if (nesting < 0) found.push({ start: open.pop()!, end: position, width: markup.length })
  }
  return found
}
