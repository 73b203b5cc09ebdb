// Signs that stand where those of a list do, and are text.

/** "- unanimous -", and a line to cut along, with words in it; but "- Phone: -" is an entry. */
const BETWEEN_SIGNS =
  /(?<=^ {0,3})([-*])(?= (?:.*[^\s:*-]\**(?: +\1)+|(?:\1 ){2,}[^\s*-].*)[ \t]*$(?!\n {2}))/gm

/** "* 12. 3. 1885" with "† 1950" behind or below it, or alone below a name, says when somebody was born. */
const BIRTH =
  /(?<=^ {0,3})\*(?= (?:\p{L}+\.? )?(?=\d).{0,15}\d{4}.*(?:\n *)?[†✝⚭∞]|(?<=^(?! {2}| *[*#]).*[^:\s] *\n {0,3}\*) (?:\d{1,2}[ ./-].{1,12})?(?:1[5-9]|20)\d\d(?= in | *$)(?!.*\n+(?: *\* | {2})))/gmu

/** "1. floor, left" in an address: lines of text above and below it, but no other number, nor "2." after them. */
const ONE_IN_TEXT =
  /(?<=^(?! *(?:[-+*#>|]|\d+[.)] )).*[^:：\s] *\n1)[.)](?= .*\n(?![-+*#>|\s])(?!(?:.+\n)*?(?:\d+|\n+2)[.)] ).)/gm

/** Each of them becomes what `hide` gives. */
export function withPlainMarkers(text: string, hide: (sign: string) => string): string {
  return withFootnotes(text, hide('*'))
    .replace(BETWEEN_SIGNS, (sign) => hide(sign))
    .replace(BIRTH, hide)
    .replace(ONE_IN_TEXT, hide)
}

/** A star behind a word or price, also a bold one, where no italic words end. */
const REFERENCE =
  /[^\s*\\/.("'„“](?:\*\*)?\\?\*(?![\p{L}\p{N}*])(?<!(?<![^\s("'„“])(?:\*|\*{3})[^\s*][^*\n]*(?:\*|\*{3}))/u
/** In backticks, also of a fence. */
const CODE = /`[^`]*`/g
/** With all that may belong to the same list. */
const ENTRIES = /^ {0,3}\* .*(?:\n+(?: {0,3}\* | {2}).*)*/gm

/** "* incl. VAT" below "19.90 €*", but not below "Extras:", is no list: its star becomes the given sign. */
function withFootnotes(text: string, sign: string): string {
  const reference = text.replace(CODE, (code) => 'x'.repeat(code.length)).search(REFERENCE)
  if (reference < 0) return text
  return text.replace(ENTRIES, (entries, index: number) => {
    const isList = /\n *\* /.test(entries) || /[:：]\**\s*$/.test(text.slice(0, index).slice(-5))
    return index < reference || isList ? entries : entries.replace('*', sign)
  })
}
