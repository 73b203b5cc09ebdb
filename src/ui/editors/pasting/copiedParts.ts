import { plainText } from '../../../shared/markdown/plainText.ts'
import { withHardSpaces } from '../../markdown/copyMarkdown.ts'
import { htmlToMarkdown } from './pastedHtml.ts'

/**
 * Who selects a part of a shown text and copies it gets it as it looks: where only plain text is
 * taken, browsers leave out the numbers and marks of lists, the lines of code and the signs of quotes.
 */
export function copyPartsAsShown() {
  addEventListener('copy', (event) => {
    const part = selectedPart()
    if (!part || !event.clipboardData) return
    part.innerHTML = withHardSpaces(part.innerHTML)
    event.clipboardData.setData('text/html', part.innerHTML)
    event.clipboardData.setData('text/plain', plainText(htmlToMarkdown(part)))
    event.preventDefault()
  })
}

const HAS_SIGNS = 'li, pre, blockquote, tr, h1, h2, h3, h4, h5, h6'

/** With all that stands around it in its text; null for words or code alone, which any browser copies right. */
function selectedPart(): HTMLElement | null {
  const selection = getSelection()
  if (!selection || selection.isCollapsed) return null
  const range = selection.getRangeAt(0)
  const common = elementOf(range.commonAncestorContainer)
  const text = common?.closest('.markdown-text')
  if (!text || text.matches('[contenteditable]')) return null

  const part = document.createElement('div')
  part.append(range.cloneContents())
  const words = part.textContent.trim()
  const isAll = (element: Element) => element.textContent.trim() === words
  // The selection may reach right up to the next line.
  const alone = [part, ...part.querySelectorAll('*')].findLast(isAll)
  if (!alone?.querySelector(HAS_SIGNS)) return null
  for (let around = common!; around !== text; around = around.parentElement!) {
    const copy = around.cloneNode() as Element
    copy.append(...part.childNodes)
    part.append(copy)
  }
  keepFirstNumbers(part, range.startContainer)
  return part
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
