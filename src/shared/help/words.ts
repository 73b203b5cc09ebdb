// How guides and questions become comparable words. Both processes must agree on every
// step, so nothing here depends on the computer's language.

import { SYNONYM_GROUPS } from './synonyms.ts'

const STOP_WORDS = words(
  `a an and are as at be by can do does for from has have how i if in into is it its me my no not
  of or so that the their them then there these they this to was what when where which who why
  will with you your`,
)

/** Applied in this order to every text: one thing that people call by several names. */
const PHRASES: readonly [RegExp, string][] = [
  [/\b(?:bring|brings|bringing|brought) (?:it |them )?back\b/g, 'restore'],
  [/\b(?:take|takes|taking|took) (?:it |them )?out of the archive\b/g, 'restore archive'],
  [/\bun-?archiv\w*/g, 'restore archive'],
  [/\bhow (?:many|much)\b/g, 'limit'],
  [/\bpcs?\b/g, 'computer'],
]

/** "add a variable to my prompt" asks how to use a variable in one. */
const QUESTION_PHRASES =
  /\b(?:adding|add|putting|put|inserting|insert)\s+(?:(?:an|a|the|my|this|that|some)\s+)?(\w+)\s+(?:into|to)\b/g

/** Say that something is asked, not what about. */
export const QUESTION_WORDS = stems(
  `difference different between vs versus compare comparison explain mean meaning way ways
  possible able please`,
)

/** Say little about the topic: most guides tell how to make or change something. */
export const ACTION_WORDS = stems(
  `add create make new build use get set put open find see show do go start write change edit`,
)

const SYNONYMS = SYNONYM_GROUPS.map(stems)

/** The other words for one, in the order of the groups. */
export function synonymsOf(term: string): ReadonlySet<string> {
  const groups = SYNONYMS.filter((group) => group.has(term))
  const others = new Set(groups.flatMap((group) => [...group]))
  others.delete(term)
  return others
}

/** The stems of a text's words in their order, without those that say nothing. */
export function helpSearchTokens(text: string): string[] {
  let rest = straightLowerCase(text)
  for (const [pattern, replacement] of PHRASES) rest = rest.replace(pattern, replacement)
  return splitWords(rest).map(stem)
}

/** As above, for a question. */
export function questionTokens(question: string): string[] {
  return helpSearchTokens(question.toLowerCase().replace(QUESTION_PHRASES, 'use $1 in'))
}

/** The neighbouring words of a question, small ones too: "back to", "not see". */
export function wordPairs(question: string): string[] {
  const all = straightLowerCase(question)
    .replaceAll("'", '')
    .split(/[^\p{L}\p{N}]+/u)
    .filter(Boolean)
    .map(stem)
  return all.slice(1).map((word, place) => `${all[place]} ${word}`)
}

/** The words of a question as the person wrote them. */
export function writtenWords(question: string): string[] {
  return splitWords(straightLowerCase(question))
}

/** A light stemmer for English: each step applies the first of its rules that fits. */
export function stem(word: string): string {
  return withoutFinalE(withoutVerbEnding(singular(word)))
}

function singular(word: string): string {
  if (word.length > 4 && word.endsWith('ies')) return `${word.slice(0, -3)}y`
  if (word.length > 4 && word.endsWith('sses')) return word.slice(0, -2)
  return word.length > 3 && /[^sui]s$/.test(word) ? word.slice(0, -1) : word
}

function withoutVerbEnding(word: string): string {
  if (word.length > 5 && word.endsWith('ing')) return word.slice(0, -3)
  return word.length > 4 && word.endsWith('ed') ? word.slice(0, -2) : word
}

function withoutFinalE(word: string): string {
  return word.length >= 3 && word.endsWith('e') ? word.slice(0, -1) : word
}

function straightLowerCase(text: string): string {
  return text.toLowerCase().replace(/[‘’]/g, "'")
}

function splitWords(text: string): string[] {
  return text
    .replace(/'s\b/g, '')
    .split(/[^\p{L}\p{N}]+/u)
    .filter((word) => word.length > 1 && !STOP_WORDS.has(word))
}

function words(list: string): ReadonlySet<string> {
  return new Set(list.split(/\s+/))
}

export function stems(list: string): ReadonlySet<string> {
  return new Set([...words(list)].map(stem))
}
