// Stars and underscores in documents and chat replies. Who writes these puts no backslashes, as the block
// editor does. So they are markup only where they begin something before a word, and end it behind one.

import type { MarkdownIt } from 'markdown-it'

/** Letters, digits, and what is sealed. */
const WORD = '\\p{L}\\p{M}\\p{N}\\p{Cn}'
const BEGINS_WORD = new RegExp(`^[${WORD}]`, 'u')
const ENDS_WORD = new RegExp(`[${WORD}]$`, 'u')
/** In languages with spaces between words. */
const IN_SPACED_WORD = /^[\p{sc=Latn}\p{sc=Grek}\p{sc=Cyrl}\p{Nd}]{2}$/u

/** As much of the text beside them as tells what they are. */
const CONTEXT = 40

export function readWrittenStars({ inline }: MarkdownIt): void {
  inline.State = class extends inline.State {
    override scanDelims(start: number, canSplitWord: boolean) {
      const found = super.scanDelims(start, canSplitWord)
      const end = start + found.length
      const signs = this.src.slice(start, end)
      const before = this.src.slice(Math.max(start - CONTEXT, 0), start)
      const after = this.src.slice(end, end + CONTEXT)
      const isLine = signs.startsWith('___')
      return {
        ...found,
        can_open: found.can_open && !isLine && begins(before, signs, after),
        can_close: found.can_close && !isLine && ends(before, signs, after),
      }
    }
  }
}

/** Behind "@" and "/" stands a name, and behind a bracket, a star multiplies. */
const NO_START = /(?:[)}@]\*+|[@/\\]_+)$/
/** Python's names, *.txt */
const NAME = /^(?:__(?:init|main|name|proto|repr|dict|pycache|tests|mocks|[a-z]+_\w+)__|\*\.[a-z])/i
/** Where something may begin with a sign: (**"Supplier"**). */
const START = /(?:^|[\s\p{L}\p{N}\p{Ps}\p{Pi}\p{Pf}\]"'*_~:、。，：；！？])$/u
/** A word in signs, "– Anna", "€ 5", or a sign alone, as in "press **-**". */
const BEFORE_WORD = new RegExp(
  `^(?!\\p{Pe}|["'\\p{Pi}\\p{Pf}][\\s\\p{P}])(?:[*_~]*[^\\s*_]*[${WORD}]|(?![<>^~=|])[\\p{S}\\p{Pd}…]\\s|[\\p{P}\\p{S}]\\*\\*(?:[\\s.,;:!?)]|$))`,
  'u',
)

function begins(before: string, signs: string, after: string): boolean {
  if (NO_START.test(before + signs) || NAME.test(signs + after)) return false
  // A part of it may be bold: ge**lau**fen, Δ*t*, but not Schüler*innen, 60*40 or x**2.
  if (isInWord(before, signs, after)) {
    return (signs === '*' ? /^[\p{L}\p{N}]+\*(?![\p{L}\p{N}])/u : /^\p{L}+\*\*/u).test(after)
  }
  return BEGINS_WORD.test(after) || (START.test(before) && BEFORE_WORD.test(after))
}

const BEHIND_WORD = new RegExp(
  `(?:[\\p{S}${WORD}][^\\s*_]*[*_~]*|\\S\\s[%!?:;»\\p{Pd}]+|\\*\\*[\\p{P}\\p{S}])$`,
  'u',
)
/** src/*.ts, *.jpg;*.png */
const GOES_ON = /^[.,;:/\\|=&-][\w*]/

function ends(before: string, signs: string, after: string): boolean {
  if (isInWord(before, signs, after)) {
    return (
      !/^\d/.test(after) && (signs !== '*' || /(?<![\p{L}\p{N}])\*[\p{L}\p{N}]+$/u.test(before))
    )
  }
  return ENDS_WORD.test(before) || (BEHIND_WORD.test(before) && !GOES_ON.test(after))
}

/** In Chinese, that is mostly a part of the sentence, but in a formula. */
function isInWord(before: string, signs: string, after: string): boolean {
  const beside = before.slice(-1) + after.slice(0, 1)
  const isFormula = signs === '*' && /[=＝]|\d$/.test(before + after.slice(0, 1))
  return (isFormula ? /^[\p{L}\p{N}]{2}$/u : IN_SPACED_WORD).test(beside)
}
