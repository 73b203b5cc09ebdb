import { isForField } from '../foundation/controls/fieldKeys.ts'

/** Where a letter does nothing. */
const WITHOUT_LETTERS = 'button:not([role]), a, [role=separator]'

/** Not a box before another one: whoever leaves that by Tab goes on to the next. */
const TEXT = 'textarea:not([enterkeyhint=next]), [contenteditable]'

/** The text that Tab has led out of last. */
let left: HTMLElement | null = null

/**
 * Who presses Tab while writing, as between two columns, and types on, means the text, not the
 * control that has the focus now: the next space would press it, and undo the text or send it.
 */
export function typeOnInText(event: KeyboardEvent) {
  const { key, defaultPrevented } = event
  const focused = document.activeElement
  if (key === 'Tab') {
    if (focused?.matches(TEXT)) left = focused as HTMLElement
  } else if (/^(Enter|\S)$/u.test(key)) {
    const isTyped = key !== 'Enter' && isForField(event) && !defaultPrevented
    if (isTyped && focused?.matches(WITHOUT_LETTERS)) left?.focus()
    left = null
  }
}
