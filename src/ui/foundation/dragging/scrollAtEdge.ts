import { findScroller } from '../longLists/scrolling.ts'

const EDGE = 36
const STEP = 10

/** Scrolls what lies at a point near its upper or lower edge; gives whether it has moved. */
export function scrollAtEdge(x: number, y: number): boolean {
  const element = document.elementFromPoint(x, y)
  const scroller = element instanceof HTMLElement && findScroller(element)
  if (!scroller) return false
  const { top, bottom } = scroller.getBoundingClientRect()
  const before = scroller.scrollTop
  if (y < top + EDGE) scroller.scrollTop -= STEP
  else if (y > bottom - EDGE) scroller.scrollTop += STEP
  return scroller.scrollTop !== before
}
