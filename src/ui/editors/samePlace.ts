// A document's source and its preview have the same words, so a share of them is the same place.

export function elementAt(view: Element, share: number): Element | null {
  let left = share * view.textContent.length
  for (const text of textsOf(view)) {
    left -= text.data.length
    if (left < 0) return text.parentElement
  }
  return view.lastElementChild
}

/** Of the words above the middle of what is in sight. */
export function shareInSight(view: Element): number {
  const { top, height } = view.getBoundingClientRect()
  let above = 0
  for (const text of textsOf(view)) {
    if (text.parentElement!.getBoundingClientRect().top > top + height / 2) break
    above += text.data.length
  }
  return above / Math.max(view.textContent.length, 1)
}

export function isInSight(element: Element | null, view: Element): boolean {
  if (!element) return true
  const place = element.getBoundingClientRect()
  const frame = view.getBoundingClientRect()
  return place.bottom > frame.top && place.top < frame.bottom
}

function* textsOf(view: Element): Generator<Text> {
  const walker = document.createTreeWalker(view, NodeFilter.SHOW_TEXT)
  while (walker.nextNode()) yield walker.currentNode as Text
}
