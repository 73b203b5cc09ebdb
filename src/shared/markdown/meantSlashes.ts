// Backslashes in documents and in what an AI writes. Most stand before a sign that is no format, such as the
// star of a footnote, and nobody should see them. But in code, paths, patterns and formulas, they are text.

import { seal } from './sealedText.ts'
import { withWordsForVariables } from './verbatim.ts'

/** In "\(2\,000\)", "\," is no comma. */
export const FORMULA =
  /(?<![\w\\])\\\((?![A-Za-z ]{3,}\\\))(?:(?!\\\().)+?\\\)|\\\[\s+(?=[^\s\\]|\\\w)(?:(?!\n\s*\n|\\\[)[^`])+?\\\]|\$\$(?:(?!\n\s*\n)[^$`])+\$\$|(?<![\\$\w])\$(?![\s{])[^$\n]*\\[a-z,;{%][^$\n]*\$/g

/** "C:\_new", "\\server\_new" and "C:\My files\_new" have no escaped signs, nor has a shrug. */
export const PATH =
  /(?<=¯)\\_|(?<![\w\\])(?:[a-z]:\\|\\\\(?=[\w.$-]{2,}(?:\\(?!\\)|[^\w.$\\{-]|$)))(?:\*(?=[\w.])|[^\s"<>|*?`)]| (?=[^\s\\"<>|*?`:,;]+\\(?:\*\.)?[\w.]))*/gi

/** \d+\.\d*, ^\*, /\.(js|ts)$/, .*\.pdf, and all of a line such as: echo "$a" > \*.ts, \textbf{5 \%} */
const CODE =
  /^(?:[^`\n]|\\`)*(?:&& |"\$[a-z]|\\[a-z]+\{)(?:[^`\n]|\\`)*$|(?<![!-_a-~])(?=\^|[!-_a-~]*(?:\\[a-z\d/]|\\\\[\w*.]|(?:\/|[.\]][*+])\\\.|\\\.[()]))[!-_a-~]+/gim

export const ESCAPED = /\\[!-/:-@[-`{-~]/g

/** Seals them, and in formulas and paths all else, too. */
export function sealSlashes(text: string): string {
  if (!/[\\$]/.test(text)) return text
  return text
    .replace(FORMULA, seal)
    .replace(PATH, seal)
    .replace(CODE, (code) => code.replace(ESCAPED, seal))
}

const FENCED = /^ {0,3}(`{3,}|~{3,})(?![`~])[\s\S]*?^ {0,3}\1/gm
/** In a list, sentences end with semicolons. */
const CODE_LINE =
  /[{}([]$|^(?![ \t]*(?:[-*+]|\d+[.)])[ \t]).*;$|^[ \t]*[}\])]|["'\d\]})],$|=>$|\\$|^[ \t]*(?:#include|import|from|def|class|if|elif|else|for|while|with|try|except|return)\b.*[:;)'"]$/

/** As many collections of prompts have it. */
const PLACEHOLDER = /(?<![\w${])\{[\p{L}_][\p{L}\d_ -]*\}(?!\})/gu

/** Whether a third of its lines, but for those in fences, are code: there, each backslash is meant. */
export function isCode(text: string): boolean {
  const lines = withWordsForVariables(text.replace(FENCED, ''))
    .replace(PLACEHOLDER, 'x')
    .split('\n')
    .map((line) => line.trimEnd())
    .filter(Boolean)
  return lines.filter((line) => CODE_LINE.test(line)).length > Math.max(lines.length / 3, 1)
}
