// Backslashes in documents and chat replies. Most stand before a sign that is no format, such as the star of a
// footnote, and nobody should see them. But in formulas, paths and patterns, they are text.

import { seal, unseal } from './sealedText.ts'

/** As in "C:\My files\_new": more of the path stands behind the space. */
const SPACE_IN_PATH = ' (?=[^\\s\\\\"<>|*?`:,;]+\\\\(?:\\*\\.)?[\\w.])'
const IN_PATH = `(?:\\*(?=[\\w.])|[^\\s"<>|*?\`)]|${SPACE_IN_PATH})*`
/** "\\server\_new", but not "\\{" or "\\ \hline" in a formula. */
const SERVER = '\\\\\\\\(?=[\\w.$-]{2,}(?:\\\\(?!\\\\)|[^\\w.$\\\\{-]|$))'

/** Formulas and paths: every sign in them is text. */
export const NO_MARKUP = [
  // \(2\,000\), but not \(see below\)
  /(?<![\w\\])\\\((?! *[A-Za-z]{3}[A-Za-z ]*\\\))(?:(?!\\\().)+?\\\)/g,
  // \[ x \] and \[x = 2\,000\], also over several lines, but not \[Name\]
  /\\\[(?!\s*\\\])(?=\s|[^[\]\n]*(?:=|\\[a-z]))(?:(?!\n\s*\n|\\\[)[^`])+?\\\]/g,
  // $$ x = 2\,000 $$ in lines of its own: "Da Enzo ($$)" and "Roscioli ($$$)" have prices
  /(?<=^[ \t]*)\$\$(?:(?!\n\s*\n)[^$`])+\$\$(?=[^\w\n]*$)/gm,
  // $\{1, 2\}$
  /(?<![\\$\w])\$(?![\s{])(?=[^$\n`]*\$)[^$\n`]*\\[a-z,;{%][^$\n`]*\$/g,
  // C:\_new and \\server\_new
  new RegExp(`(?<![\\w\\\\])(?:[a-z]:\\\\|${SERVER})${IN_PATH}`, 'gi'),
  // ¯\_(ツ)_/¯
  /(?<=¯)\\_/g,
]

const WORD = /[!-_a-~]+/g
/** \d+\.\d*, ^\*, /\.(js|ts)$/, .*\.pdf and \textbf{R\&D} */
const PATTERN = /^\^|\\[a-z\d/]|[/*+]\\\./i

export const ESCAPED = /\\[!-/:-@[-`{-~]/g

/** Seals those that are text, and all else in formulas and paths. */
export function sealSlashes(text: string): string {
  if (!/[\\$]/.test(text)) return text
  let sealed = text
  for (const part of NO_MARKUP) {
    // Some of it may be sealed already.
    sealed = sealed.replace(part, (found) => found.replace(/\S.*/g, (text) => seal(unseal(text))))
  }
  return sealed.replace(WORD, (word) => (PATTERN.test(word) ? word.replace(ESCAPED, seal) : word))
}
