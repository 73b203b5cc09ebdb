import type { SkillFields } from '../items.ts'
import { readingKey } from './readingKey.ts'

type Field = string | null | undefined | false

/** Whether a text occurs in these fields, as it stands; it may run from one field into the next. */
export function matchesSearch(query: string, ...fields: readonly Field[]): boolean {
  const wanted = normalizeQuery(query)
  return wanted === '' || joinFields(fields).includes(wanted)
}

/** What an item is known by: a Skill has a second name in its SKILL.md, which AI apps go by. */
export function searchedNames({ name, skill }: { name: string; skill?: SkillFields | null }) {
  return skill ? `${name} ${skill.name}` : name
}

let lastQuery = { typed: '', wanted: '' }

/** A search asks with one query for thousands of items. */
export function normalizeQuery(query: string): string {
  if (query !== lastQuery.typed)
    lastQuery = { typed: query, wanted: searched(withoutAddresses(query)).trim() }
  return lastQuery.wanted
}

export function joinFields(fields: readonly Field[]): string {
  const text = fields.filter(Boolean).join(' ')
  if (!text.includes('](')) return searched(text)
  // Between the words that one reads, the address of a link would part them.
  const addresses = Array.from(text.matchAll(WEB_LINK), ([, , address]) => address)
  return searched([withoutAddresses(text), ...addresses].join(' '))
}

/**
 * Whether the words stand in the joined texts of some blocks, also where one goes over into the next.
 * Many prompts share their blocks: each text is looked through once.
 */
export function joinedMatcher(wanted: string, textOf: (id: string) => string) {
  const isIn = onceForEach((id) => textOf(id).includes(wanted))
  const beginnings = Array.from(wanted.matchAll(/ /g), ({ index }) => wanted.slice(0, index))
  const mayGoOver = onceForEach((id) => {
    const text = textOf(id)
    return beginnings.some((beginning) => text.endsWith(beginning))
  })
  const edgesOf = (text: string) =>
    text.length > 2 * wanted.length
      ? `${text.slice(0, wanted.length)}\0${text.slice(-wanted.length)}`
      : text
  return (ids: readonly string[]) =>
    ids.some(isIn) ||
    (ids.some(mayGoOver) &&
      ids
        .map((id) => edgesOf(textOf(id)))
        .join(' ')
        .includes(wanted))
}

function onceForEach(look: (id: string) => boolean) {
  const known = new Map<string, boolean>()
  return (id: string) => {
    const found = known.get(id) ?? look(id)
    known.set(id, found)
    return found
  }
}

/** With its words and its address. Others look too much like code. */
const WEB_LINK = /\[([^[\]\n]+)\]\(((?:https?|mailto):[^()\s]+)\)/gi

const withoutAddresses = (text: string) => text.replace(WEB_LINK, '$1')

/**
 * The block editor puts backslashes before signs, which nobody has typed, and who reads a text sees no
 * signs of bold, italic and code in it: none of these counts.
 */
function searched(text: string): string {
  const read = text.includes('\\') ? text.replace(/\\(?=[!-/:-@[-`{-~])/g, '') : text
  return spelledAlike(readingKey(read.replace(FORMAT_SIGNS, '')))
}

/**
 * Within a word, "_" is a letter like others. "{{ name }}" is filled in as "{{name}}" is. No endless row
 * of underscores or spaces is read again from each of them.
 */
const FORMAT_SIGNS =
  /[*`]+|(?<![\p{L}\p{N}_])_+|(?<!_)_+(?![\p{L}\p{N}_])|(?<=\{\{) +| {1,9}(?=\}\})/gu

/**
 * No keyboard has the stress of "чита́ет" or the tones of "hànyǔ", and who is in a hurry types "eleve"; in capitals,
 * "ß" is "SS" and "ı" is "I"; many write no hamza on an alef, and no dots on the last letter of an Arabic word. Such
 * words may differ as names, but who searches for one wants to see the other.
 */
function spelledAlike(key: string): string {
  return key.replace(OTHERWISE_SPELLED, (letter) => {
    const known = BARE.get(letter)
    if (known !== undefined) return known
    const bare = letter.normalize('NFD').replace(/\p{M}/gu, '')
    BARE.set(letter, bare)
    return bare
  })
}

/** Small letters of Latin, Greek and Cyrillic with accents, accents by themselves, and some Arabic ones. */
const OTHERWISE_SPELLED =
  /[\u0300-\u036f]|[\u00df-\u024f\u0390\u03ac-\u03b0\u03ca-\u03ce\u0450-\u045f\u1e00-\u1fffأإآىة]/g

const BARE = new Map([
  ['ß', 'ss'],
  ['ı', 'i'],
  ['œ', 'oe'],
  ['æ', 'ae'],
  ['ى', '\u06cc'], // yeh, as `readingKey` has it
  ['ة', 'ه'],
])
