import { plainTextToMarkdown } from '../../../shared/markdown/pastedText.ts'
import { plainText } from '../../../shared/markdown/plainText.ts'
import { blockHtml } from '../../markdown/blockMarkdown.ts'
import { withHardSpaces } from '../../markdown/copyMarkdown.ts'
import { withoutMarks } from '../../markdown/directions.ts'
import { sanitizeCopiedHtml } from '../../markdown/sanitize.ts'
import { htmlToMarkdown } from './pastedHtml.ts'
import { withUsualSpaces } from './pastedInline.ts'

/**
 * Who selects a part of a shown text and copies it gets it as it looks, but without the window's
 * colours and font: browsers take them along, and in a letter the dark theme's are black bars. Where
 * only plain text is taken, they leave out the numbers and marks of lists, the lines of code and the
 * signs of quotes. What merely stands around it stays behind: a frame, a quote, who has written it.
 */
export function copyPartsAsShown() {
  addEventListener('copy', (event) => {
    const selection = getSelection()
    // Fields and editors copy by themselves.
    if (event.defaultPrevented || !event.clipboardData || selection?.isCollapsed !== false) return
    const range = selectedWords(selection.getRangeAt(0))
    if (!range) return
    const copied = withoutMarks(String(selection))
    const written = wordsAsWritten(range, copied)
    let plain = withUsualSpaces(written ?? copied).replace(/^\n+|\n+$/g, '')
    if (written === null) {
      const { part, hasSigns } = selectedPart(range)
      part.innerHTML = withHardSpaces(sanitizeCopiedHtml(part.innerHTML))
      event.clipboardData.setData('text/html', part.innerHTML)
      if (hasSigns) plain = plainText(htmlToMarkdown(part))
    }
    event.clipboardData.setData('text/plain', plain)
    event.preventDefault()
  })
}

/** Three clicks select a line right up to the next one, and who drags too far what can't be selected. */
function selectedWords(selected: Range): Range | null {
  const { startContainer, startOffset, endContainer, endOffset } = selected
  const hasWords = (text: Text) => {
    const end = text === endContainer ? endOffset : text.length
    const words = text.data.slice(text === startContainer ? startOffset : 0, end)
    return /[^\n]/.test(words) && canBeSelected(text)
  }
  const texts = textsIn(selected)
  const first = texts.find(hasWords)
  const last = texts.findLast(hasWords)
  if (!first || !last) return null
  const range = selected.cloneRange()
  if (first !== startContainer) range.setStart(first, 0)
  if (last !== endContainer) range.setEnd(last, last.length)
  return range
}

function textsIn(range: Range): Text[] {
  const root = elementOf(range.commonAncestorContainer)!
  return allTexts(root).filter((text) => range.intersectsNode(text))
}

function allTexts(root: Node): Text[] {
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
  const texts: Text[] = []
  while (walker.nextNode()) texts.push(walker.currentNode as Text)
  return texts
}

function canBeSelected({ parentElement }: Text): boolean {
  // What is folded away comes with its fold.
  const shown = parentElement!.closest(':not(details:not([open]) *)')!
  const isInSight = shown.checkVisibility({
    visibilityProperty: true,
    opacityProperty: true,
  })
  return isInSight && getComputedStyle(parentElement!).userSelect !== 'none'
}

/** Code, drafts in a frame, changes and kept answers: their signs say all, and their lines are to wrap. */
const AS_WRITTEN = 'pre, [class*="whitespace-pre"]'

/** Null where formats show. */
function wordsAsWritten(range: Range, selected: string): string | null {
  const written = elementOf(range.commonAncestorContainer)!.closest(AS_WRITTEN)
  if (!written) return null
  const content = range.cloneContents()
  if (!content.querySelector('del')) return selected
  if (!written.matches('p')) return null // it has no sign yet
  const kept = keptWords(content)
  return /\S/.test(kept) ? kept : selected
}

/** A version's text also shows what it has no more. */
function keptWords(text: ParentNode & Node): string {
  for (const removed of text.querySelectorAll('del')) removed.remove()
  return text.textContent ?? ''
}

const HAS_SIGNS = 'hr, li, pre, blockquote, tr, h1, h2, h3, h4, h5, h6, del'

const ONE_LINE = 'p, li, td, th, :not(pre) > code'

/** With all that stands around it in its text; from within one line of it the words alone. */
function selectedPart(range: Range): { part: HTMLElement; hasSigns: boolean } {
  const common = elementOf(range.commonAncestorContainer)!
  const content = range.cloneContents()
  const copies = allTexts(content)
  for (const [index, text] of textsIn(range).entries()) {
    if (canBeSelected(text)) continue
    let left: ChildNode = copies[index]!
    while (left.parentElement?.textContent === text.data) left = left.parentElement
    left.remove()
  }
  const hasSigns = content.querySelector(HAS_SIGNS) !== null
  const text = common.closest('blockquote, .markdown-part, .markdown-text') ?? common.parentElement!
  const outer = (!hasSigns && common.closest(ONE_LINE)) || text
  const part = outer.cloneNode() as HTMLElement
  part.append(content)
  for (let around = common; around !== outer; around = around.parentElement!) {
    if (around.matches('del')) continue
    const copy = around.cloneNode() as Element
    copy.append(...part.childNodes)
    part.append(copy)
  }
  // What is shown as it was typed has no elements for its lines and formats.
  for (const element of part.querySelectorAll('[class*="whitespace-pre"]')) {
    if (element.matches('p')) {
      element.outerHTML = blockHtml(plainTextToMarkdown(keptWords(element)))
    } else element.innerHTML = element.innerHTML.replace(/\n$/, '').replaceAll('\n', '<br>')
  }
  // A copy draws the lines of tables that have a head.
  for (const table of part.querySelectorAll('table')) table.createTHead()
  if (hasSigns) keepFirstNumbers(part, range.startContainer)
  return { part, hasSigns }
}

/** The entries that the part begins in would count from 1. */
function keepFirstNumbers(part: Element, start: Node) {
  const first = document.createTreeWalker(part, NodeFilter.SHOW_TEXT).nextNode()
  let copy = first?.parentElement?.closest('li')
  let entry = elementOf(start)?.closest('li')
  while (copy && entry) {
    const around = copy.parentElement!.closest('li')
    const next = copy.nextElementSibling
    if (entry.parentElement instanceof HTMLOListElement) {
      copy.value = numberOf(entry)
      if (next instanceof HTMLLIElement) next.value ||= copy.value + 1
    }
    // Its own text isn't selected, only what stands below it.
    const begun = [...copy.childNodes].find((node) => node.textContent?.trim())
    if (begun instanceof HTMLUListElement || begun instanceof HTMLOListElement) {
      copy.replaceWith(begun)
    }
    copy = around
    entry = entry.parentElement?.closest('li')
  }
}

function numberOf(entry: HTMLLIElement): number {
  if (entry.hasAttribute('value')) return entry.value
  const above = entry.previousElementSibling
  if (above instanceof HTMLLIElement) return numberOf(above) + 1
  return (entry.parentElement as HTMLOListElement).start
}

function elementOf(node: Node): Element | null {
  return node instanceof Element ? node : node.parentElement
}
