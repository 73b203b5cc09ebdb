// How the text is read that an AI writes for a block or prompt. It was given the text as it is
// stored, and hands most of that back: this part stays as it is. What is new in it is read as
// pasted plain text is, since nobody has put backslashes before its signs.

import { once } from '../once.ts'
import { ESCAPED, isCode, sealSlashes } from './meantSlashes.ts'
import { plainTextToMarkdown } from './pastedText.ts'
import { SEALED } from './sealedText.ts'
import { joinSpans, type Span, verbatimParts } from './verbatim.ts'
import { blocksIn } from './withClosedFence.ts'
import { writtenText } from './writtenText.ts'

/**
 * The text to store. `given`: what the AI was given in its place, as it is stored. It may also have
 * taken words from `others`.
 */
export function textFromAi(
  text: string,
  given: readonly string[],
  others: () => ReadonlySet<string> = () => new Set(),
): string {
  if (given.includes(text)) return text
  return plainTextToMarkdown(text, [...givenSpans(text, given, others), ...escapedSigns(text)])
}

/** In code alone, a backslash stands before one of these: {"said": "\"Hi\""} */
const NO_SIGN_OF_MARKDOWN = /["',:;/?@]/

/** The signs that a chat shows without the backslash before them. */
function escapedSigns(text: string): Span[] {
  if (!text.includes('\\') || isCode(text)) return []
  const kept = new Uint8Array(text.length)
  for (const { start, end } of codeIn(text)) kept.fill(1, start, end)
  const escapes = sealSlashes(text).replace(SEALED, 'x').matchAll(ESCAPED)
  return Array.from(escapes, ({ index }) => ({ start: index, end: index + 2 })).filter(
    ({ start }) => !kept[start] && !NO_SIGN_OF_MARKDOWN.test(text[start + 1]),
  )
}

/** A library has many texts, so their words are gathered once for all that is saved together. */
export function wordsOfOthers(readOthers: () => readonly string[]): () => ReadonlySet<string> {
  return once(() => wordsWithSigns(readOthers().filter(hasEscapes)))
}

/** Only words with such signs can be read in two ways. */
const WORD_WITH_SIGNS = /(?<!\S)(?:[^\s\\&_*]*[\\&_*]\S*|(?:[-+]|\d{1,9}[.)])(?!\S))/g
const ESCAPES = /(?:\\[!-/:-@[-`{-~]|&#?\w+;)+/g

/** The words that stand in a given text, too, and the signs that are escaped as they are there. */
function givenSpans(
  text: string,
  given: readonly string[],
  others: () => ReadonlySet<string>,
): Span[] {
  const words = Array.from(text.matchAll(WORD_WITH_SIGNS))
  const own = wordsWithSigns(given)
  const isCopied = words.some(([word]) => !own.has(word) && escapesIn(word).length > 0)
  const copied = isCopied ? others() : new Set()
  const escapes = new Set(given.flatMap((text) => escapesIn(text).map(({ kind }) => kind)))
  const knownPart = (word: string) =>
    [word, bareWord(word)].find((part) => own.has(part) || copied.has(part))
  return [
    ...words.flatMap(({ index, 0: word }) => {
      const part = knownPart(word)
      if (part === undefined) return []
      const start = index + word.indexOf(part)
      return { start, end: start + part.length }
    }),
    ...escapesIn(text).filter(({ kind }) => escapes.has(kind)),
  ]
}

function wordsWithSigns(texts: readonly string[]): Set<string> {
  const words = new Set<string>()
  for (const text of texts) {
    for (const word of text.match(WORD_WITH_SIGNS) ?? []) words.add(word).add(bareWord(word))
  }
  return words
}

/**
 * The same for what is kept as plain text, such as a comment or a Skill. Words that the AI has copied
 * from blocks and prompts lose the backslashes of the block editor there.
 */
export function plainTextFromAi(
  text: string,
  given: readonly string[],
  readOthers: () => readonly string[],
): string {
  const own = new Set(given.flatMap(wordsOf))
  const isNew = (word: string) => escapesIn(word).length > 0 && !own.has(word)
  const copied = new Set(wordsOf(text).filter(isNew).map(bareWord))
  if (copied.size === 0) return text
  const written = new Map<string, string>()
  const asTheyAre = new Set<string>()
  for (const other of readOthers()) {
    const escaped = other.match(WORD_WITH_ESCAPES) ?? []
    if (!escaped.some((word) => copied.has(bareWord(word)))) continue
    const words = wordsOf(other)
    const said = wordsOf(writtenText(other))
    if (said.length < words.length) continue // a backslash that breaks a line isn't said
    for (const [index, word] of words.entries()) {
      const part = bareWord(word)
      const [before, after] = word.split(part, 2)
      if (word === said[index]) asTheyAre.add(part)
      else written.set(part, said[index].slice(before.length, said[index].length - after.length))
    }
  }
  const code = codeIn(text)
  let next = 0
  return text.replace(/\S+/g, (word, index: number) => {
    while (code[next]?.end <= index) next += 1
    const part = bareWord(word)
    const plain = asTheyAre.has(part) ? undefined : written.get(part)
    if (plain === undefined || !isNew(word) || code[next]?.start < index) return word
    return word.replace(part, () => plain)
  })
}

/** Code in fences or indented, what stands between backticks, and all else in which a backslash is meant. */
function codeIn(text: string): Span[] {
  // As long as the text, with the only line ends that the parser knows.
  const markdown = text.replaceAll('\r\n', ' \n')
  const starts = [0]
  for (const line of markdown.split('\n')) starts.push(starts.at(-1)! + line.length + 1)
  const spans = blocksIn(markdown).flatMap(({ type, map }) => {
    if (!map) return []
    const [start, end] = map.map((line) => starts[line])
    if (type === 'fence' || type === 'code_block') return { start, end }
    if (type !== 'inline' && type !== 'html_block') return []
    // Text is indented, too, where a list goes on with it.
    const words = markdown.slice(start, end).trimStart()
    const wordsStart = markdown.indexOf(words, start)
    return Object.values(verbatimParts(words, false))
      .flat()
      .map((span) => ({ start: wordsStart + span.start, end: wordsStart + span.end }))
  })
  return joinSpans(spans)
}

const WORD_WITH_ESCAPES = /(?<!\S)[^\s\\&]*[\\&]\S*/g
const OPENING = /^["'“‘«([*_]+(?=.)/
/** Its semicolon belongs to it. */
const REFERENCE_AT_END = /&#?\w{1,31};$/
const CLOSING = '"\'”’»)],;:!?.*_'

/** What is bold, stands in quotes or brackets, or before a comma, may stand elsewhere without these signs. */
function bareWord(word: string): string {
  // A pattern would begin anew at each of thousands of such signs, as in a table of empty cells.
  let end = word.length
  const isOfSign = () =>
    word[end - 2] === '\\' || REFERENCE_AT_END.test(word.slice(Math.max(0, end - 34), end))
  while (end > 1 && CLOSING.includes(word[end - 1]) && !isOfSign()) end -= 1
  return word.slice(0, end).replace(OPENING, '')
}

const wordsOf = (text: string) => text.match(/\S+/g) ?? []
const hasEscapes = (text: string) => /[\\&]/.test(text)

/**
 * An AI that was given "2\*3" writes "4\*5", too. In "C:\_new" the backslash is a sign: it stands
 * between others.
 */
function escapesIn(text: string): (Span & { kind: string })[] {
  return Array.from(text.matchAll(ESCAPES), ({ index: start, 0: escaped }) => {
    const end = start + escaped.length
    const signs = new Set(escaped.match(/(?:\\\\)+|\\.|&#?\w+;/g))
    return { start, end, kind: [alike(text[start - 1]), ...signs, alike(text[end])].join(' ') }
  })
}

function alike(neighbour = ' '): string {
  if (/\s/.test(neighbour)) return ''
  return neighbour.replace(/\p{L}/u, 'a').replace(/\d/, '0')
}
