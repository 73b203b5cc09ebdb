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
  const beginnings = Array.from(wanted.matchAll(WORD_END), ({ index }) => wanted.slice(0, index))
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
        .replace(INNER_SPACE, '')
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
  const words = read.replace(FORMAT_SIGNS, '').replace(LINE_END, ' ')
  return spelledAlike(asTyped(readingKey(words))).replace(INNER_SPACE, '')
}

/**
 * The signs of Chinese and Japanese, which have no spaces between words. A line that ends within one makes one,
 * and letters put one into names, as in "山田　太郎".
 */
const UNSPACED = '[\\u3001-\\u30ff\\u3400-\\u9fff]'
const INNER_SPACE = new RegExp(`(?<=${UNSPACED}) +(?=${UNSPACED})`, 'g')
const WORD_END = new RegExp(` |(?<=${UNSPACED})`, 'g')

/**
 * Within a word, "_" is a letter like others. "{{ name }}" is filled in as "{{name}}" is. No endless row
 * of underscores or spaces is read again from each of them.
 */
const FORMAT_SIGNS =
  /[*`]+|(?<![\p{L}\p{N}_])_+|(?<!_)_+(?![\p{L}\p{N}_])|(?<=\{\{) +| {1,9}(?=\}\})/gu

/** Words stand beside each other in two lines, too. */
const LINE_END = / {0,3}\n\s*/g

/**
 * Keyboards have no keys for what word processors and AIs make of "180-200", "30x40", "1/2", "CO2", "..."
 * and quotes, nor for the joined letters of PDFs and the long s of old prints.
 */
function asTyped(key: string): string {
  return key.replace(/[ſ‐-―−×⁄¼-¾„‟«»‚‛‹›²³¹µ…\u2070-\u209c\ufb00-\ufb06]/g, (sign) => {
    return TYPED_FOR[sign] ?? sign.normalize('NFKC')
  })
}

const TYPED_FOR: Record<string, string> = {
  ...{ '‐': '-', '‑': '-', '‒': '-', '–': '-', '—': '-', '―': '-', '−': '-', '⁻': '-', '₋': '-' },
  ...{ '„': '"', '‟': '"', '«': '"', '»': '"', '‚': "'", '‛': "'", '‹': "'", '›': "'" },
  ...{ '×': 'x', '⁄': '/', '¼': '1/4', '½': '1/2', '¾': '3/4' },
}

/**
 * Who searches leaves out accents, or has no keys for them, as for the stress of "чита́ет" and the tones of
 * "hànyǔ". Such words may differ as names, but who types one wants to see the other.
 */
function spelledAlike(key: string): string {
  if (!MAY_HAVE_ACCENTS.test(key)) return key
  const bare = key.normalize('NFD').replace(/[\u0300-\u036f\u0653-\u0655]+/g, '')
  return bare.normalize('NFC').replace(/[ßæœøłđıىية]/g, (letter) => OTHERWISE_SPELLED[letter]!)
}

/** Latin, Greek, Cyrillic and Arabic. In other scripts, marks make another letter or syllable. */
const MAY_HAVE_ACCENTS = /[\u00df-\u06ff\u1e00-\u1fff]/

const OTHERWISE_SPELLED: Record<string, string> = {
  ß: 'ss',
  æ: 'ae',
  œ: 'oe',
  ø: 'o',
  ł: 'l',
  đ: 'd',
  ı: 'i',
  ى: '\u06cc', // yeh, as `readingKey` has it
  ي: '\u06cc',
  ة: 'ه',
}
