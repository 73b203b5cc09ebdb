// The text of pasted HTML: words with their marks, and signs for what has no mark.

import { inlineNodes } from '../../../shared/markdown/textDocument.ts'
import { BOLD, ITALIC } from '../../../shared/markdown/textGrammar.ts'
import { writeText } from '../../../shared/markdown/writeText.ts'
import { formulaSource } from './formulas.ts'

/** What no reader of the text sees in it, such as the comments that a word processor copies along. */
export const SKIPPED =
  'button, head, noscript, script, style, svg, template, title, [hidden], [aria-hidden=true], .MsoCommentReference, [style*="mso-element:comment-list"]'

export interface InlineText {
  /** Each character by itself: a long text would be copied anew with each word that is added. */
  signs: string[]
  /** Of each of them, as in `MarkedText`. */
  marks: number[]
}

export function inlineMarkdown({ signs, marks }: InlineText): string {
  const content = inlineNodes({ text: signs.join('').trimEnd(), marks: Uint8Array.from(marks) })
  return writeText({ content: [{ type: 'paragraph', content }] })
}

export function addInline(inline: InlineText, node: Node, marks = 0): void {
  if (node instanceof Text) addText(inline, node.data, marks, keepsSpaces(node.parentElement))
  if (node instanceof MathMLElement) addText(inline, formulaSource(node), marks, false)
  if (node instanceof HTMLBRElement) addText(inline, '\n', marks, true)
  if (!(node instanceof HTMLElement) || node.matches(SKIPPED)) return
  if (isLineToWriteOn(node)) {
    addText(inline, '____', 0, true)
    return
  }
  const isOwnLine = node.style.display === 'block'
  if (isOwnLine) endLine(inline)
  // Some chats have one in place of an empty line.
  if (isOwnLine && node.matches('span:empty')) addText(inline, '\n', marks, true)
  const start = inline.signs.length
  for (const child of node.childNodes) addInline(inline, child, marksOf(node, marks))
  const added = inline.signs.slice(start).join('')
  const signs = signsOf(node, added.trim(), inline.signs[start - 1] ?? '')
  if (signs) putSigns(inline, added, signs, marks)
  if (isOwnLine) endLine(inline)
}

/** Word processors have it as underlined tabs or spaces. */
function isLineToWriteOn({ localName, style, textContent }: HTMLElement): boolean {
  const isUnderlined = localName === 'u' || style.textDecoration.includes('underline')
  return isUnderlined && /\t|[ \u00A0]{3}/.test(textContent) && textContent.trim() === ''
}

/** Whether the spaces and line breaks in an element's source are those that a person sees. */
function keepsSpaces(element: Element | null): boolean {
  const styled = element?.closest<HTMLElement>('[style*="white-space"]')
  return /^(?:preserve|break)/.test(styled?.style.getPropertyValue('white-space-collapse') ?? '')
}

function endLine(inline: InlineText) {
  if (/[^\n]/.test(inline.signs.at(-1) ?? '')) addText(inline, '\n', 0, true)
}

function addText(inline: InlineText, text: string, marks: number, keepsSpaces: boolean) {
  let added = text
  if (!keepsSpaces) {
    added = text.replace(/[ \t\r\n\f]+/g, ' ')
    // Behind a line break, hard spaces indent the line.
    const last = inline.signs.at(-1)
    if (last === undefined) added = added.replace(/^ |^\u00A0(?=[^ \u00A0])/, '')
    else if (/\s/.test(last)) added = added.replace(/^ /, '')
  }
  for (const sign of withUsualSpaces(added).split('')) {
    inline.signs.push(sign)
    inline.marks.push(marks)
  }
}

/** Many programs write hard spaces anywhere. A single one is meant in "« So » : 12 500 €". */
export function withUsualSpaces(text: string): string {
  return text.replace(/(?<!«(?=.\S)|\d(?=.\d)|\S(?=.[»:;!?%€]))\u00A0/g, ' ')
}

/** The style of an element decides: some programs wrap all that they copy in a <b> that isn't bold. */
function marksOf({ localName, style }: HTMLElement, marks: number): number {
  const { fontWeight, fontStyle } = style
  const isBold = fontWeight
    ? /^(?:bold(?:er)?|[5-9]\d\d)$/.test(fontWeight)
    : marks & BOLD || /^(?:b|strong)$/.test(localName)
  const isItalic = fontStyle
    ? fontStyle === 'italic'
    : marks & ITALIC || /^(?:em|i)$/.test(localName)
  return (isBold ? BOLD : 0) | (isItalic ? ITALIC : 0)
}

type Signs = [before: string, after: string]

const isWord = (sign = '') => /[\p{L}\p{N}]/u.test(sign)

/** What stands before and behind an element's text; null for what needs no signs. */
function signsOf(element: HTMLElement, text: string, before: string): Signs | null {
  const { localName, style } = element
  if (localName === 'img') return pictureSigns(element)
  if (!text) return null
  if (localName === 'a') return linkSigns(element, text, before)
  if (/^(?:code|kbd|samp|tt)$/.test(localName)) {
    return text.includes('`') ? ['`` ', ' ``'] : ['`', '`']
  }
  if (/^(?:del|s|strike)$/.test(localName) || style.textDecoration.includes('line-through')) {
    // Between a word and another sign, they begin and end nothing: "~~55 %~~62 %".
    const next = element.nextSibling?.textContent?.[0]
    return [
      isWord(before) && !isWord(text[0]) ? ' ~~' : '~~',
      isWord(next) && !isWord(text.at(-1)) ? '~~ ' : '~~',
    ]
  }
  const isRaised = localName === 'sup' || style.verticalAlign === 'super'
  return isRaised && /[^\s([+]/.test(before) ? raisedSigns(element, text, before) : null
}

function pictureSigns(picture: HTMLElement): Signs | null {
  const address = openable(picture.getAttribute('src'))
  const description = picture.getAttribute('alt')
  const isEmoji = /^(?:(?:\d\ufe0f?\u20e3|ℹ|[^\p{L}\p{N}])+|:[\w+-]+:)$/u.test(description ?? '')
  // It only decorates, as a logo in a mail does, whose description nobody has read.
  if (description === '' || (!address && !isEmoji)) return null
  return address && !isEmoji ? [`![${description ?? ''}`, `](${address})`] : [description!, '']
}

function linkSigns(link: HTMLElement, text: string, before: string): Signs | null {
  const href = link.getAttribute('href')
  const address = openable(href)
  const isFootnote = /^(?:\[[^[\]]+\]|\^?\d+)$/.test(text) && href?.includes('#')
  if (isFootnote) {
    // Some word processors begin the note itself with it, without a space.
    const next = link.nextSibling?.textContent?.[0]
    return /^\n?$/.test(before) && isWord(next) ? ['', ' '] : null
  }
  const isTag = /^(?:\p{L}*#(?!\d+$)[^\s/]+|@[^\s/]+(?: \p{Lu}\S*)*)$/u.test(text)
  const saysAll = address === null || isTag || text.includes(bareAddress(address))
  return saysAll ? null : ['[', `](${address})`]
}

/** Without a sign, a power or a footnote's number would make another number. */
function raisedSigns(element: HTMLElement, text: string, before: string): Signs | null {
  const around = `${element.previousSibling?.textContent}|${text}|${element.nextSibling?.textContent}`
  if (/[.,]/.test(before) && CENTS.test(around)) return null
  if (/\d/.test(before) && isFractionTop(element)) return [' ', '']
  if (RAISED.test(text)) return ['^', '']
  return TERM.test(text) ? ['^{', '}'] : null
}

/** "1,99 €" and "$1.99" */
const CENTS = /\|\s*\p{Sc}|\p{Sc}\s?\d+[.,]\|\d\d\|/u

/** The slash stands between two elements. In "10³/µl", it belongs to the unit. */
function isFractionTop({ nextSibling: slash }: HTMLElement): boolean {
  return /^(?:⁄|\/\|\d)/.test(`${slash?.textContent}|${slash?.nextSibling?.textContent}`)
}

/** Numbers, and letters that stand for something: those of "1st" and "Mme" only end a word. */
const RAISED =
  /^[+\-−–]?(?:[A-Zknxy\d]|[a-z](?=[,\d]))\d*(?:(?:[,;) ]|(?<=\d)[.–-](?=\d))[A-Za-z]?\d*)*$/
/** As in "x^{n+1}", "10^{−pH}" and "Ca^{2+}". */
const TERM = /^(?![([^])(?=.*\d|.*[+\-−–/·×=].*\p{L})\S{2,}$/u

/** Browsers complete what people write: "www.a.example" becomes "http://www.a.example/". */
function bareAddress(address: string): string {
  return address.replace(/^mailto:|^http:\/\/(?=www\.)/, '').replace(/(?<=\w)\/$/, '')
}

function openable(address: string | null): string | null {
  const isOpenable = /^(?:https?:|mailto:)/i.test(address ?? '')
  return isOpenable ? address!.trim().replace(/\s/g, '%20') : null
}

/** Puts signs around what was added last, but not around the spaces at its ends. */
function putSigns(
  { signs, marks }: InlineText,
  added: string,
  [before, after]: Signs,
  mark: number,
) {
  const start = signs.length - added.length
  const put = (index: number, text: string) => {
    signs.splice(index, 0, ...text.split(''))
    marks.splice(index, 0, ...new Array<number>(text.length).fill(mark))
  }
  put(start + added.trimEnd().length, after)
  put(start + added.length - added.trimStart().length, before)
}
