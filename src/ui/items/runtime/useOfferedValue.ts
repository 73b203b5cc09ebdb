import {
  type FocusEvent,
  type KeyboardEvent,
  type MouseEvent,
  useLayoutEffect,
  useRef,
} from 'react'

/**
 * For a text box that starts with a value which it only offers: that one is selected whenever the
 * box gets the focus or the value comes in, so that typing replaces it. What the person has typed
 * keeps its caret.
 */
export function useOfferedValue(value: string, onClear: () => void) {
  const box = useRef<HTMLDivElement>(null)
  const isTyped = useRef(false)

  // Before the next key arrives.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new value has its caret at the end
  useLayoutEffect(() => {
    const focused = document.activeElement
    if (!isTyped.current && isTextBox(focused) && box.current?.contains(focused)) focused.select()
  }, [value])

  return {
    /** A value of the list is offered like the first one, and waits in the box. */
    offer() {
      isTyped.current = false
      box.current?.querySelector<HTMLElement>('textarea, input')?.focus()
    },
    boxProps: {
      ref: box,
      onInputCapture() {
        isTyped.current = true
      },
      // In a box whose value hasn't come in yet, there is nothing to delete.
      onKeyDownCapture({ key }: KeyboardEvent) {
        if (value !== '' || !['Backspace', 'Delete'].includes(key)) return
        isTyped.current = true
        onClear()
      },
      onFocusCapture({ target }: FocusEvent) {
        if (!isTyped.current && isTextBox(target)) target.select()
      },
      // The click that gives it the focus would put the caret somewhere.
      onMouseDownCapture(event: MouseEvent) {
        const { target } = event
        if (isTyped.current || !isTextBox(target) || target === document.activeElement) return
        event.preventDefault()
        target.focus()
      },
    },
  }
}

function isTextBox(element: unknown): element is HTMLInputElement | HTMLTextAreaElement {
  return element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement
}
