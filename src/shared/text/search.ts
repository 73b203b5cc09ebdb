import { readingKey } from './readingKey.ts'

type Field = string | null | undefined | false

/** Whether a text occurs in these fields, as it stands; it may run from one field into the next. */
export function matchesSearch(query: string, ...fields: readonly Field[]): boolean {
  const wanted = normalizeQuery(query)
  return wanted === '' || joinFields(fields).includes(wanted)
}

let lastQuery = { typed: '', wanted: '' }

/** A search asks with one query for thousands of items. */
export function normalizeQuery(query: string): string {
  if (query !== lastQuery.typed) lastQuery = { typed: query, wanted: searched(query.trim()) }
  return lastQuery.wanted
}

export function joinFields(fields: readonly Field[]): string {
  return searched(fields.filter(Boolean).join(' '))
}

/** The block editor puts backslashes before signs, which nobody has typed: none of these counts. */
function searched(text: string): string {
  const read = text.includes('\\') ? text.replace(/\\(?=[!-/:-@[-`{-~])/g, '') : text
  return spelledAlike(readingKey(read))
}

/**
 * In capitals, "ß" is "SS" and "ı" is "I", and many write no hamza on an alef. Such words may differ
 * as names, but who searches for one wants to see the other.
 */
function spelledAlike(key: string): string {
  return key.replace(/[ßıأإآ]/g, (letter) => OTHER_SPELLINGS.get(letter) ?? letter)
}

const OTHER_SPELLINGS = new Map([
  ['ß', 'ss'],
  ['ı', 'i'],
  ['أ', 'ا'],
  ['إ', 'ا'],
  ['آ', 'ا'],
])
