// How the text is read that an AI writes for a block or prompt. It was given the text as it is
// stored, and hands most of that back: this part stays as it is. What is new in it is read as
// pasted plain text is, since nobody has put backslashes before its signs.

import { plainTextToMarkdown } from './pastedText.ts'
import type { Span } from './verbatim.ts'

/**
 * The text to store. `given`: what the AI was given in its place, as it is stored. It may also have
 * taken words from other texts.
 */
export function textFromAi(
  text: string,
  given: readonly string[],
  readOthers: () => readonly string[] = () => [],
): string {
  if (given.includes(text)) return text
  return plainTextToMarkdown(text, givenSpans(text, given, readOthers))
}

/** Only words with such signs can be read in two ways. */
const HAS_SIGNS = /[\\&_*]|^(?:[-+]|\d{1,9}[.)])$/
const ESCAPES = /(?:\\[!-/:-@[-`{-~]|&#?\w+;)+/g

/** The words that stand in a given text, too, and the signs that are escaped as they are there. */
function givenSpans(
  text: string,
  given: readonly string[],
  readOthers: () => readonly string[],
): Span[] {
  const words = Array.from(text.matchAll(/\S+/g)).filter(([word]) => HAS_SIGNS.test(word))
  const known = new Set(given.flatMap(wordsOf))
  if (words.some(([word]) => !known.has(word) && escapesIn(word).length > 0)) {
    for (const word of readOthers().filter(hasEscapes).flatMap(wordsOf)) known.add(word)
  }
  const escapes = new Set(given.flatMap((text) => escapesIn(text).map(({ kind }) => kind)))
  return [
    ...words
      .filter(([word]) => known.has(word))
      .map(({ index, 0: word }) => ({ start: index, end: index + word.length })),
    ...escapesIn(text).filter(({ kind }) => escapes.has(kind)),
  ]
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
    const signs = new Set(escaped.match(/\\.|&#?\w+;/g))
    return { start, end, kind: [alike(text[start - 1]), ...signs, alike(text[end])].join(' ') }
  })
}

function alike(neighbour = ' '): string {
  if (/\s/.test(neighbour)) return ''
  return neighbour.replace(/\p{L}/u, 'a').replace(/\d/, '0')
}
