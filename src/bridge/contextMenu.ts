/**
 * Tells the back end what was right-clicked, in the window's page and in web tabs. The browser's
 * own menu, with its developer tools, never shows. Travels as text: see `script.ts`.
 */

import { CONTEXT_MENU_CHANNEL, REPLACE_WORD_CHANNEL, RETURN_FOCUS_CHANNEL } from './channels.ts'
import type { Line } from './line.ts'

export interface ClickedPlace {
  x: number
  y: number
  /** The word under the pointer, where the page wants its spelling checked. */
  word: string
  isEditable: boolean
  editFlags: { canCut: boolean; canCopy: boolean; canPaste: boolean; canSelectAll: boolean }
  selectionText: string
  linkURL: string
}

export function tellOfContextMenu({ tell, listen }: Line) {
  let selectWord = () => {}
  let focused: EventTarget | null = null
  let lastLeft: EventTarget | null = null
  window.addEventListener('focusout', ({ target }) => {
    lastLeft = target
  })
  // A frame forgets it when the page around it takes the focus, at times even before this.
  window.addEventListener('blur', () => {
    const { activeElement, body } = document
    focused = activeElement === body ? (lastLeft ?? focused) : activeElement
  })

  window.addEventListener('contextmenu', (event) => {
    if (event.defaultPrevented) return // the page has a menu of its own there
    event.preventDefault()
    focused = document.activeElement
    lastLeft = null
    const path = event.composedPath()
    const target = path[0] as Element
    const field = target.closest('input, textarea') as HTMLInputElement | HTMLTextAreaElement | null
    const takesText = field
      ? !field.readOnly &&
        !field.disabled &&
        (field instanceof HTMLTextAreaElement || field.selectionStart !== null)
      : (target as HTMLElement).isContentEditable
    const selectionText = String(getSelection())
    const hasSelection = field ? field.selectionStart !== field.selectionEnd : selectionText !== ''
    const hasText = field ? field.value !== '' : target.textContent !== ''
    const canCopy = hasSelection && field?.type !== 'password'
    const clicked = takesText ? wordAt(event.clientX, event.clientY) : null
    selectWord = clicked?.select ?? (() => {})

    const place: ClickedPlace = {
      x: event.clientX,
      y: event.clientY,
      word: clicked?.word ?? '',
      isEditable: takesText,
      editFlags: {
        canCut: takesText && canCopy,
        canCopy,
        canPaste: takesText,
        canSelectAll: hasText,
      },
      selectionText,
      linkURL: path.find((node) => node instanceof HTMLAnchorElement)?.href ?? '',
    }
    tell(CONTEXT_MENU_CHANNEL, place)
  })
  listen(RETURN_FOCUS_CHANNEL, () => {
    window.focus()
    if (focused instanceof HTMLElement) focused.focus({ preventScroll: true })
  })
  listen(REPLACE_WORD_CHANNEL, (word) => {
    selectWord()
    // Old, and the only way that the page's own "undo" and its editors take part in.
    document.execCommand('insertText', false, String(word))
  })
}

export function wordAt(x: number, y: number): { word: string; select(): void } | null {
  const caret = document.caretPositionFromPoint(x, y)
  if (!caret) return null
  const { offsetNode: node, offset } = caret
  const field =
    node instanceof HTMLInputElement || node instanceof HTMLTextAreaElement ? node : null
  const holder = field ?? node.parentElement
  const text = field ? field.value : node.nodeType === Node.TEXT_NODE ? (node as Text).data : ''
  if (!(holder instanceof HTMLElement) || !holder.spellcheck || field?.type === 'password')
    return null

  const isPartOfWord = (character = '') => /[\p{L}\p{M}'’]/u.test(character)
  let start = offset
  let end = offset
  while (isPartOfWord(text[start - 1])) start--
  while (isPartOfWord(text[end])) end++
  return {
    word: text.slice(start, end),
    select() {
      if (field) field.setSelectionRange(start, end)
      else getSelection()?.setBaseAndExtent(node, start, node, end)
    },
  }
}
