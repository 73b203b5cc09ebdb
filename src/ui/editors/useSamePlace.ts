import { type RefObject, useDeferredValue, useEffect, useEffectEvent } from 'react'

/**
 * A document's preview shows the place of the caret. Whoever has scrolled away from it there finds the
 * source where they read: call what this gives before it is shown again.
 */
export function useSamePlace(
  text: string,
  mode: string,
  area: RefObject<HTMLTextAreaElement | null>,
  editor: RefObject<HTMLElement | null>,
) {
  const preview = () => editor.current?.querySelector('.document-text')
  // Both have the same words, so a share of them is the same place.
  const caretIn = (view: Element) =>
    elementAt(view, (area.current?.selectionStart ?? 0) / Math.max(text.length, 1))

  const showCaret = useEffectEvent(() => {
    const view = preview()
    if (view && area.current) caretIn(view)?.scrollIntoView({ block: 'center' })
  })
  // A long preview is drawn in two steps.
  const drawn = useDeferredValue(mode)
  useEffect(() => {
    if (drawn !== 'preview') return
    showCaret()
    // What comes in sight by that had a guessed height.
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => showCaret())
    })
    return () => cancelAnimationFrame(frame)
  }, [drawn])

  return () => {
    const view = preview()
    const caret = view && caretIn(view)
    if (!caret || isInSight(caret, view)) return
    const place = text.lastIndexOf('\n', shareInSight(view) * text.length) + 1
    // Who has written before goes on there: what they type next isn't for the place that they looked up.
    const { selectionStart: start = place, selectionEnd: end = place } = area.current ?? {}
    requestAnimationFrame(() => {
      area.current?.setSelectionRange(place, place)
      // Only a new focus scrolls there.
      area.current?.blur()
      area.current?.focus()
      area.current?.setSelectionRange(start, end)
    })
  }
}

function elementAt(view: Element, share: number): Element | null {
  let left = share * view.textContent.length
  const texts = document.createTreeWalker(view, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    left -= text.data.length
    if (left < 0) return text.parentElement
  }
  return view.lastElementChild
}

/** Of the words above the middle of what is in sight. */
function shareInSight(view: Element): number {
  const { left, top, width, height } = view.getBoundingClientRect()
  const middle = document.caretPositionFromPoint(left + width / 2, top + height / 2)
  const above = document.createRange()
  above.selectNodeContents(view)
  if (middle) above.setEnd(middle.offsetNode, middle.offset)
  return above.toString().length / Math.max(view.textContent.length, 1)
}

function isInSight(element: Element, view: Element): boolean {
  const place = element.getBoundingClientRect()
  const frame = view.getBoundingClientRect()
  return place.bottom > frame.top && place.top < frame.bottom
}
