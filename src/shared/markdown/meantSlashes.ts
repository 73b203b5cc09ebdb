// Backslashes in documents and in what an AI writes. Most stand before a sign that is no format, such as the
// star of a footnote, and nobody should see them. But in code, paths, patterns and formulas, they are text.

import { seal } from './sealedText.ts'

/** In "\(2\,000\)", "\," is no comma. */
export const FORMULA =
  /(?<![\w\\])\\\((?![A-Za-z ]{3,}\\\))(?:(?!\\\().)+?\\\)|\\\[\s+(?=[^\s\\]|\\\w)(?:(?!\n\s*\n|\\\[)[^`])+?\\\]|\$\$(?:(?!\n\s*\n)[^$`])+\$\$|(?<![\\$\w])\$(?![\s{])[^$\n]*\\[a-z,;{%][^$\n]*\$/g

/** "C:\_new" and "\\server\_new" have no escaped signs, nor has a shrug. */
export const PATH =
  /(?<=¯)\\_|(?<![\w\\])(?:[a-z]:\\|\\\\(?=[\w.$-]{2,}(?:\\(?!\\)|[^\w.$\\{-]|$)))(?:\*(?=[\w.])|[^\s"<>|*?`)])*/gi

/** \d+\.\d*, ^\*, /\.(js|ts)$/, .*\.pdf, and all of a line such as: echo "$a" > \*.ts, \textbf{5 \%} */
const CODE =
  /^(?:[^`\n]|\\`)*(?:&& |\$\(|"\$[a-z]|\\[a-z]+\{)(?:[^`\n]|\\`)*$|(?<![!-_a-~])(?=\^|[!-_a-~]*(?:\\[a-z\d/]|\\\\[\w*.]|\^\\|(?:\/|[.\]][*+])\\\.|\\\.[()]))[!-_a-~]+/gim

export const ESCAPED = /\\[!-/:-@[-`{-~]/g

/** Seals them, and in formulas and paths all else, too. */
export function sealSlashes(text: string): string {
  if (!/[\\$]/.test(text)) return text
  return text
    .replace(FORMULA, seal)
    .replace(PATH, seal)
    .replace(CODE, (code) => code.replace(ESCAPED, seal))
}
