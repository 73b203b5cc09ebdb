// Word processors have their own ways to copy lists, signs and tables.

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
  const { borderTopStyle } = table.rows[0]?.cells[0]?.style ?? {}
  return Number(table.border) > 0 || /solid|double|dotted|dashed/.test(borderTopStyle ?? '')
}

/** A list's paragraphs begin with a sign and hard spaces. */
const SIGN = /^\s*(?:([·•▪◦‣§o–➢❖✓☐☑-])|(\d+)[.)]|([a-z]+[.)]))(?=\s*\u00A0)\s{2,}/i

/** Makes real lists of them, but of those with letters or in a table, which markdown doesn't have. */
export function markWordLists(body: HTMLElement): void {
  let open: HTMLElement[] = [] // from the outermost list to the innermost
  for (const paragraph of body.querySelectorAll('p')) {
    const [sign, bullet, number, letters] = SIGN.exec(paragraph.textContent) ?? []
    if (sign === undefined) continue
    removeStart(paragraph, sign.length)
    const table = paragraph.closest('table')
    if (letters || (table && isDrawn(table))) {
      paragraph.prepend(`${sign.trim()} `)
      continue
    }
    const level = /mso-list:[^;]*level(\d)/.exec(paragraph.getAttribute('style') ?? '')?.[1] ?? 1
    const name = number ? 'ol' : 'ul'
    if (paragraph.previousElementSibling !== open[0]) open = []
    open.length = Math.min(open.length, Number(level))
    if (open.length === Number(level) && open.at(-1)!.localName !== name) open.pop()
    while (open.length < Number(level)) {
      const list = document.createElement(name)
      if (Number(number) > 1) list.setAttribute('start', number)
      const entry = open.at(-1)?.lastElementChild
      if (entry) entry.append(list)
      else paragraph.before(list)
      open.push(list)
    }
    const entry = document.createElement('li')
    if (/[☐☑]/.test(bullet ?? '')) entry.ariaChecked = String(bullet === '☑')
    entry.append(...paragraph.childNodes)
    open.at(-1)!.append(entry)
    paragraph.remove()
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
