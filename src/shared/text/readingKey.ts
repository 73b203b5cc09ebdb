const ALL_ASCII = /^[\0-\x7f]*$/

/** Everything that has another form of the same look, or none at all: marks, then other signs. */
const VARIANTS = new RegExp(
  [
    /[\ufe00-\ufe0f\u0307\u034f\u0591-\u05c7\u064b-\u0652\u0670]/,
    /[\u00a0\u00ad\u02bc\u03c2\u061c\u0640\u0643\u064a\u2000-\u200f\u2018\u2019\u201c\u201d]/,
    /[\u202a-\u202f\u2060-\u206f\u3000\ufb50-\ufdff\ufe70-\uffee]/,
  ]
    .map(({ source }) => `${source}+`)
    .join('|'),
  'g',
)

/**
 * Direction marks, joiners and the like; the vowel signs of Arabic and Hebrew, which most leave out;
 * the line that stretches an Arabic word; and the dot that small letters leave of "İ".
 */
const UNSEEN = /[\p{Default_Ignorable_Code_Point}\p{M}\u0640]/u

const SAME_LOOK = new Map([
  ['\u2018', "'"],
  ['\u2019', "'"],
  ['\u02bc', "'"],
  ['\u201c', '"'],
  ['\u201d', '"'],
  ['\u03c2', '\u03c3'], // sigma at the end of a word
  ['\u0643', '\u06a9'], // Arabic and Persian kaf
  ['\u064a', '\u06cc'], // Arabic and Persian yeh
])

/**
 * Two texts are the same to a reader when they have the same key: whatever their capitals, and
 * however a keyboard, an input method or a file's name writes their accents, widths and quotes. It
 * is for comparing only; what is stored stays as it was written.
 */
export function readingKey(text: string): string {
  const small = text.toLowerCase()
  return ALL_ASCII.test(small) ? small : small.normalize('NFC').replace(VARIANTS, usualForm)
}

export function readsTheSame(a: string, b: string): boolean {
  return a === b || readingKey(a) === readingKey(b)
}

/** This also turns wide and narrow signs, as in "ＡＢ" and "ｶﾞ", into those of the usual width. */
function usualForm(signs: string): string {
  const known = SAME_LOOK.get(signs) // mostly it is a single one of these
  if (known !== undefined) return known
  const usual = Array.from(signs.normalize('NFKC'), (sign) => SAME_LOOK.get(sign) ?? sign)
  return usual.filter((sign) => !UNSEEN.test(sign)).join('')
}
