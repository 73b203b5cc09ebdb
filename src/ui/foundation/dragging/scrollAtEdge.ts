import { findScroller } from '../longLists/scrolling.ts'

const EDGE = 36
/** In pixels, for each pixel that the point lies within the edge: a long list goes by in seconds. */
const SPEED = 1.2

/** Scrolls what lies at a point near its upper or lower edge; gives whether it has moved. */
export function scrollAtEdge(x: number, y: number): boolean {
  const element = document.elementFromPoint(x, y)
  const scroller = element && findScroller(element)
  if (!scroller) return false
  const { top, bottom } = scroller.getBoundingClientRect()
  const before = scroller.scrollTop
  if (y < top + EDGE) scroller.scrollTop -= Math.ceil((top + EDGE - y) * SPEED)
  else if (y > bottom - EDGE) scroller.scrollTop += Math.ceil((y - bottom + EDGE) * SPEED)
  return scroller.scrollTop !== before
}
