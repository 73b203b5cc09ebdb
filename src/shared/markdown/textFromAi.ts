// How the text is read that an AI writes for a block or prompt. It was given the text as it is
// stored, and hands most of that back: this part stays as it is. What is new in it says what the AI
// wrote, letter by letter: it is read as pasted plain text is.

import { once } from '../once.ts'
import { plainTextToMarkdown } from './pastedText.ts'
import { joinSpans, type Span, verbatimParts } from './verbatim.ts'
import { blocksIn } from './withClosedFence.ts'
import { writtenText } from './writtenText.ts'

/** Those of an AI's words that it has copied from other texts, as these are stored. */
type CopiedWords = (words: readonly string[]) => ReadonlySet<string>

/** The text to store. `given`: what the AI was given in its place, as it is stored. */
export function textFromAi(
  text: string,
  given: readonly string[],
  copiedWords: CopiedWords = () => new Set(),
): string {
  if (given.includes(text)) return text
  const own = new Set(given.flatMap(wordsOf))
  const newWords = wordsOf(text).filter((word) => hasEscapes(word) && !own.has(word))
  const copied = copiedWords(newWords)
  const alike = copiedWords(newWords.map(withoutLetters))
  const signs = signsToGoOnWith(given, newWords)

  const isCopied = (word: string) =>
    copied.has(bareWord(word)) || alike.has(bareWord(withoutLetters(word)))
  const spans = (parts: RegExp, isKnown: (part: string) => boolean): Span[] =>
    Array.from(text.matchAll(parts))
      .filter(([part]) => isKnown(part))
      .map(({ index, 0: part }) => ({ start: index, end: index + part.length }))
  return plainTextToMarkdown(text, [
    ...spans(/\S+/g, (word) => own.has(word) || isCopied(word)),
    ...spans(SIGNS, (sign) => signs.has(sign)),
  ])
}

/** What stands for a sign. In "my\\\_file", somebody has typed a backslash: there, "\_" says nothing alone. */
const SIGNS = /(?:\\\\)*(?:\\[!-/:-@[-`{-~]|&#?\w+;)/g

/** After "2\*3\*4", an AI writes "2\*3\*5", unless it hands the text back as people read it. */
function signsToGoOnWith(given: readonly string[], newWords: readonly string[]): Set<string> {
  if (newWords.length === 0) return new Set()
  const read = new Set(given.flatMap((stored) => wordsOf(writtenText(stored))))
  const isAsRead = newWords.some((word) => read.has(word))
  return new Set(isAsRead ? [] : given.flatMap((stored) => stored.match(SIGNS) ?? []))
}

/**
 * The same for what is kept as plain text, such as a comment or a Skill: there, copied words lose the
 * backslashes of the block editor.
 */
export function plainTextFromAi(
  text: string,
  given: readonly string[],
  copiedWords: CopiedWords,
): string {
  const own = new Set(given.flatMap(wordsOf))
  const copied = copiedWords(wordsOf(text).filter((word) => !own.has(word)))
  if (copied.size === 0) return text
  const code = codeIn(text)
  let next = 0
  return text.replace(/\S+/g, (word, index: number) => {
    while (code[next]?.end <= index) next += 1
    const part = bareWord(word)
    if (own.has(word) || !copied.has(part) || code[next]?.start < index) return word
    return word.replace(part, () => writtenText(part))
  })
}

/** A library has many texts: they are read once for all that is saved together. */
export function copiedFrom(readOthers: () => readonly string[]): CopiedWords {
  const others = once(() =>
    readOthers()
      .filter(hasEscapes)
      .map((text) => ({
        words: withForms(escapedWords(text)),
        read: once(() => withForms(escapedWords(writtenText(text)))),
      })),
  )
  return (words) => {
    const asked = escapedWords(words.join(' '))
    if (asked.size === 0) return asked
    const from = others().filter((other) => !other.words.isDisjointFrom(asked))
    const stored = new Set(from.flatMap((other) => [...other.words.intersection(asked)]))
    // In code, people read the backslash, too: there, it says itself.
    const read = new Set(from.flatMap(({ read }) => [...read()]))
    return stored.difference(read)
  }
}

/** Looks for these signs first: in a large library, most words have none. */
const WORD_WITH_ESCAPES = /(?=[\\&])(?<=(?<!\S)([^\s\\&]*))[\\&]\S*/g

const escapedWords = (text: string) =>
  new Set(Array.from(text.matchAll(WORD_WITH_ESCAPES), ([end, start]) => bareWord(start + end)))

/** After "name\*", an AI writes "phone\*". */
const withoutLetters = (word: string) =>
  word.replace(/(?<![\\&])\p{L}+(?:[-./:]\p{L}+)*/gu, '\0').replace(/\d+/g, '0')

const withForms = (words: ReadonlySet<string>) =>
  new Set([...words, ...Array.from(words, withoutLetters)])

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
