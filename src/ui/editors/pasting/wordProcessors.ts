// Word processors and mail programs have their own ways to write styles, signs, lists and tables.

import { endsSentence } from '../../../shared/markdown/lineKinds.ts'
import { hasRightToLeft } from '../../markdown/directions.ts'

/** Some mail programs show plain mails and signatures as other pages show code. */
export function readMailTexts(html: HTMLElement): void {
  for (const mail of html.querySelectorAll('pre[class*=moz-]')) {
    const text = document.createElement('div')
    text.style.whiteSpace = 'pre-wrap'
    text.append(...mail.childNodes)
    mail.replaceWith(text)
  }
}

/** Puts the styles of a text's sheets into its elements, as browsers do when they copy. */
export function applyStyleSheets(html: HTMLElement): void {
  const sheet = new CSSStyleSheet()
  const texts = Array.from(html.querySelectorAll('[data-style-sheet]'), (element) => {
    element.remove()
    return element.getAttribute('data-style-sheet')
  })
  sheet.replaceSync(texts.join('\n'))
  // The last rule counts most, but less than an element's own style.
  for (const rule of Array.from(sheet.cssRules).reverse()) {
    if (!(rule instanceof CSSStyleRule)) continue
    for (const { style } of html.querySelectorAll<HTMLElement>(rule.selectorText)) {
      style.cssText = `${rule.style.cssText};${style.cssText}`
    }
  }
}

/**
 * In many pages, the room between paragraphs comes from what stands around them, and isn't copied. But
 * where each line is a paragraph, some are empty or have room, or it is a mail.
 */
export function addRoomOfPages(html: HTMLElement): void {
  const paragraphs = Array.from(html.querySelectorAll('p'))
  const areLines = paragraphs.some(({ textContent, style, className }) => {
    const hasRoom = /[1-9]/.test(style.marginTop + style.marginBottom)
    return hasRoom || textContent.trim() === '' || className.includes('Mso')
  })
  if (areLines) return
  for (const paragraph of html.querySelectorAll<HTMLElement>('p[style*=text-stroke]')) {
    paragraph.style.margin = ''
  }
}

const LEFT_TO_RIGHT =
  ':is(a, b, font, span, strong):is([dir=ltr], [style*="direction: ltr"]), bdi:not([dir=rtl]), bdo[dir=ltr]'

/**
 * In an Arabic or Hebrew sentence, a phone number would be turned around: an unseen mark before it says
 * what its element did. One that begins the sentence doesn't turn that around in its place.
 */
export function markNumbers(html: HTMLElement): void {
  for (const element of html.querySelectorAll(LEFT_TO_RIGHT)) {
    const { parentElement, previousSibling, nextSibling, textContent } = element
    const sentence = element.closest('p, li, td, th, div, h1, h2, h3, h4, h5, h6') ?? html
    const isLine = sentence === parentElement && endsLine(previousSibling) && endsLine(nextSibling)
    const isTurned = !isLine && /^(?!\s*\d+\s*$)\P{L}*\d/u.test(textContent)
    if (!isTurned || !hasRightToLeft(sentence.textContent)) continue
    element.before(sentence.textContent.startsWith(textContent) ? '\u200f\u200e' : '\u200e')
  }
}

const endsLine = (node: Node | null) => !node || /^(?:BR|OL|UL)$/.test(node.nodeName)

/** In their symbol font, an arrow is the letter "à", and a smile "J". */
const SYMBOLS: Record<string, string> = {
  ...{ à: '→', ß: '←', è: '→', ð: '⇨', J: '☺', L: '☹', ü: '✓', û: '✗' },
  ...{ q: '☐', o: '☐', '¨': '☐', þ: '☑', ý: '☒', '§': '▪', Ø: '➢', v: '❖', n: '▪', l: '•' },
}

export function readSymbols(html: HTMLElement): void {
  for (const element of html.querySelectorAll('[style*=Wingdings]:not([style*="Wingdings "])')) {
    const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
    while (texts.nextNode()) {
      const text = texts.currentNode as Text
      text.data = text.data.replace(/\S/g, (sign) => SYMBOLS[sign] ?? sign)
    }
  }
}

/** Not for the layout alone, as those of mails. */
export function isDrawn(table: HTMLTableElement): boolean {
  const { borderTopStyle = '' } = table.rows[0]?.cells[0]?.style ?? {}
  const hasLines = Number(table.border) > 0 || /solid|double|dotted|dashed/.test(borderTopStyle)
  return hasLines || table.querySelector('th') !== null
}

/** A list's paragraphs begin with a sign and hard spaces; behind a word, as in "Thanks.  I will", they part sentences. */
const SIGN = /^\s*(?:([·•▪◦‣§o–➢❖✓☐☑-])|(\d+)[.)]|\(?(?:[a-z]|[ivx]+)[.)])(?=\s*\u00A0)\s{2,}/i

/** Makes a list of each, with that one entry. */
export function markWordLists(html: HTMLElement): void {
  for (const paragraph of html.querySelectorAll('p')) {
    const label = paragraph.querySelector('[style*="mso-list:Ignore"]')?.textContent
    // On a Mac, the hard spaces of a label may have become usual ones.
    const start = label === undefined ? paragraph.textContent : `${label.trim()}\u00A0 `
    const [sign, bullet, number] = SIGN.exec(start) ?? [label]
    if (sign === undefined) continue
    removeStart(paragraph, paragraph.textContent.indexOf(label ?? '') + (label ?? sign).length)
    const list = document.createElement(bullet ? 'ul' : 'ol')
    const entry = document.createElement('li')
    const level = /mso-list:[^;]*level(\d)/.exec(paragraph.getAttribute('style') ?? '')?.[1]
    if (level) entry.ariaLevel = level
    if (number) entry.value = Number(number)
    if (!bullet) entry.dataset.label = sign.trim()
    if (/[☐☑]/.test(bullet ?? '')) entry.ariaChecked = String(bullet === '☑')
    entry.append(...paragraph.childNodes)
    list.append(entry)
    paragraph.replaceWith(list)
  }
}

const INDENT = /^\s+(?=\S)/

/**
 * In a story, a tab may begin each paragraph. Markdown has no sign for it, and would make code of them.
 * Spaces are there for their width: they place a verse, or the chords above it.
 */
export function removeIndents(html: HTMLElement): void {
  const indented = Array.from(html.querySelectorAll('p')).filter((paragraph) => {
    const [indent] = INDENT.exec(paragraph.textContent) ?? []
    return indent?.includes('\t') || (indent && paragraph.querySelector('[style*=mso-tab-count]'))
  })
  const sentences = indented.filter(
    ({ textContent }) => endsSentence(textContent) && !textContent.startsWith('\t\t'),
  )
  if (sentences.length * 2 <= indented.length) return // code, or an outline
  for (const paragraph of indented) {
    removeStart(paragraph, INDENT.exec(paragraph.textContent)![0].length)
  }
}

function removeStart(element: Element, length: number) {
  const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  for (let left = length; left > 0 && texts.nextNode(); ) {
    const text = texts.currentNode as Text
    const removed = Math.min(left, text.length)
    text.deleteData(0, removed)
    left -= removed
  }
}

/** Lists right below each other are one: some programs write a list for each entry. */
export function joinLists(html: HTMLElement): void {
  for (const wrapper of html.querySelectorAll('.ListContainerWrapper')) {
    wrapper.replaceWith(...wrapper.childNodes)
  }
  // Others put one list right into another.
  for (const list of html.querySelectorAll('li ~ :is(ol, ul)')) {
    list.previousElementSibling!.append(list)
  }
  for (const list of html.querySelectorAll('ol, ul')) {
    const above = elementAbove(list)
    const first = list.firstElementChild
    if (!above?.matches('ol, ul') || !(first instanceof HTMLLIElement)) continue
    if (list instanceof HTMLOListElement && !first.hasAttribute('value')) first.value = list.start
    joinList(above, list)
  }
}

function joinList(above: Element, list: Element) {
  const entry = above.lastElementChild
  const nested = entry?.lastElementChild
  if (levelOf(list) > levelOf(above)) {
    if (nested?.matches('ol, ul')) joinList(nested, list)
    else entry?.append(list)
  } else if (above.localName === list.localName) {
    above.append(...list.childNodes)
    list.remove()
  } else {
    above.after(list)
  }
}

function levelOf(list: Element): number {
  const { ariaLevel, dataset } = list.querySelector<HTMLElement>(':scope > li') ?? {}
  return Number(ariaLevel ?? dataset?.ariaLevel ?? dataset?.stringifyIndent ?? 0)
}

function elementAbove(element: Element): Element | null {
  let above = element.previousSibling
  while (above instanceof Text && above.data.trim() === '') above = above.previousSibling
  return above instanceof Element ? above : null
}
