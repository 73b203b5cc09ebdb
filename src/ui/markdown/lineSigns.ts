// Signs in blocks, documents and chat replies that are text, whatever markdown makes of them where they
// stand in a line: it would drop them, and some with them what a line says.

import { signsOfChange } from '../../shared/markdown/lineKinds.ts'
import { withPlainMarkers } from '../../shared/markdown/plainMarkers.ts'
import { seal, unseal } from '../../shared/markdown/sealedText.ts'
import { CODE } from './outsideCode.ts'

const ENTRY = '(?:[-+*]|\\d{1,9}[.)]) +'

/**
 * Three underscores make a rule, but in a list, or with more of them, they are a line to write on. In
 * "12. 6." and "- 12. 6.", only the first sign is an entry's, unless a list goes on below. A sign by itself is
 * a break between two scenes, and "# = sharp" tells what it means.
 */
const SIGNS = new RegExp(
  `(?<!\\\\)_{4,}|___(?= *$)(?<=^ *${ENTRY}___)|[.)](?= )(?<=^ *${ENTRY}\\d{1,9}.)(?!.*\\n+ +\\d{1,9}[.)] )|[-+*](?= *\\n *\\n)(?<=^ *\\n {0,3}.)|#+(?= = )(?<=^ {0,3}#+)`,
  'gm',
)

export function sealLineSigns(markdown: string): string {
  const marked = withPlainMarkers(markdown, seal)
  const text = marked.replace(SIGNS, seal)
  let sealed = text.replace(QUOTE, withMoreThan)
  if (/\+(?<=^.) /m.test(text)) sealed = sealed.replace(SIGNED_LINES, withPlus)
  return withApostrophes(sealed === markdown ? markdown : withBreaks(sealed))
}

const QUOTE = new RegExp(`>(?<=^ *(?:${ENTRY})?>).*(?:\\n *>.*)*`, 'gm')
const MORE_THAN = /^> ?(?:=|[-+−±~≈€$£¥.*]* ?\d)/
/** In several lines, each says of what. */
const MORE_THAN_EACH = /^ *> ?[-+−€$£¥]? ?\d+(?:[.,]\d+)?[^.:]{0,20}:/

/** "> 50 €: free" is no quote. */
function withMoreThan(quote: string): string {
  const lines = unseal(quote).split('\n')
  const isMeant = lines.length > 1 ? MORE_THAN_EACH : MORE_THAN
  return lines.every((line) => isMeant.test(line)) ? quote.replace(/^( *)>/gm, `$1${MORE}`) : quote
}

const MORE = seal('>')

const SIGNED_LINES = /[-+](?<=^.) .*(?:\n+[-+] .*)*/gm

/** With amounts or both signs, they are a sum, or what was gained and lost. */
function withPlus(lines: string): string {
  const signs = signsOfChange(lines) || (/^\+ [€$£¥]?\d/m.test(lines) ? '+' : '')
  return lines.replace(/^[-+]/gm, (sign) => (signs.includes(sign) ? seal(sign) : sign))
}

const SIGN_AT_START = new RegExp(
  `^ {0,3}(?:${MORE}|${['+', '-', '*', '#'].map(seal).join('|')}|1${seal('.')})`,
)

/** What begins with such a sign stays a line, where others run on. */
function withBreaks(text: string): string {
  const lines = text.split('\n')
  const isSigned = lines.map((line) => SIGN_AT_START.test(line))
  return lines
    .map((line, index) => (line && (isSigned[index] || isSigned[index + 1]) ? `${line}  ` : line))
    .join('\n')
}

const APOSTROPHE_OR_CODE = new RegExp(
  `(?<=[a-zß-ÿ])\`(?=[a-zß-ÿ][^\`\\s]*\\s[^\`]*\`[a-zß-ÿ])|${CODE}`,
  'gi',
)

/** Who has no other one writes "don`t". The next one would make code of the words between them. */
function withApostrophes(text: string): string {
  return text.replace(APOSTROPHE_OR_CODE, (found) => (found === '`' ? seal(found) : found))
}
