// Stars and underscores in documents, chat replies and what is pasted. Who writes these puts no backslashes,
// as the block editor does. So what stands right beside such signs tells whether bold or italic words begin
// or end there, or whether they are a part of a name, a pattern, a sum or a form.

import MarkdownIt, { type MarkdownIt as Parser } from 'markdown-it'
import { anyOf } from './anyOf.ts'
import { allowEastAsianEmphasis } from './eastAsianEmphasis.ts'

/** Of the text beside them, as much as tells what they are. */
const CONTEXT = 40

/** They neither begin nor end any words. `signs` have two characters of the text on each side. */
const ALONE = anyOf(
  'u',
  /(?<!\S)\/\*/, // /* a comment */
  /\/\*\.\w/, // src/*.ts
  /-\*-|_\*_|"\*"|'\*'/, // -*- coding, part_*_old, =COUNTIF(A:A,"*")
  />_+</, // <name>_<date>.pdf
  /_{4}/, // Name: ____
)

/** None begin with these signs, by what stands before them. */
const ENDS_NAME = anyOf(
  'u',
  /[)\]}`^]\*$/, // (a+b)*h, {{a}}*{{b}}, [^.]*x, ^*
  /(?<!\.)\.\*$/, // .*foo.*, but not "He left ...*at last*"
  /\*\|[A-Z][^*|]*\|\*$/, // *|FNAME|* in a mailing
  /[@^]_+$/, // @_anna_, ^_^
)

/** None begin with these signs, by what stands behind them. */
const BEGINS_NAME = anyOf(
  'u',
  /^\*\.[a-z](?![\w.()-]*\*)/, // *.txt, but not *.env*
  /^\*[,;?|]/, // SELECT *, a
  /^\*\/(?!\w)/, // the end of a comment */
  /^\*\*\/(?:[^\s*]*\/)?\*/, // **/*.js, **/dist/**
  /^__(?:init|main|name|[a-z]+_\w+)__/, // __init__
  /^[*_]+\p{Pe}/u, // (*), (__)
)

/** Signs without words between them, as in __/__/____ and *-*, but for "press **+**" and "he *[…]* left". */
const BLANK = /^(?:_{2,}|\*|\*{3,})(?![[(][^*]+[\])]\*)[^\p{L}\p{N}*_]+[*_]+(?![\p{L}\p{N}*_])/u

/** Right between two letters or digits. Chinese, for one, has no spaces between words. */
const IN_WORD = /^[\p{sc=Latn}\p{sc=Grek}\p{sc=Cyrl}\p{Nd}]{2}$/u

export function readWrittenStars({ inline }: Parser): void {
  inline.State = class extends inline.State {
    override scanDelims(start: number, canSplitWord: boolean) {
      const found = super.scanDelims(start, canSplitWord)
      if (this.src[start] === '~') return found
      const end = start + found.length
      const signs = this.src.slice(start, end)
      const before = this.src.slice(Math.max(start - CONTEXT, 0), start)
      const after = this.src.slice(end, end + CONTEXT)
      if (ALONE.test(before.slice(-2) + signs + after.slice(0, 2))) {
        return { ...found, can_open: false, can_close: false }
      }
      const isInWord = IN_WORD.test(before.slice(-1) + after.slice(0, 1))
      const isName = ENDS_NAME.test(before + signs) || BEGINS_NAME.test(signs + after)
      const opens = !isName && !BLANK.test(signs + after)
      const closes = !/\p{Ps}\.?$/u.test(before) // (*), (.*?)
      return {
        ...found,
        can_open: found.can_open && opens && (!isInWord || beginsInWord(signs, after)),
        can_close: found.can_close && closes && (!isInWord || endsInWord(before, signs, after)),
      }
    }
  }
}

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
