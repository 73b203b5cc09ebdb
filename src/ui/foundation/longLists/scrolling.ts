/** Shows an element in the middle of what it scrolls in, unless it is in sight already. */
export function scrollIntoScroller(element: HTMLElement) {
  const scroller = findScroller(
    element,
    ({ scrollHeight, clientHeight }) => scrollHeight > clientHeight,
  )
  if (!scroller) return
  const box = element.getBoundingClientRect()
  const sight = scroller.getBoundingClientRect()
  if (box.top >= sight.top && box.bottom <= sight.bottom) return
  scroller.scrollTop += box.top - sight.top - (sight.height - box.height) / 2
}

/** The nearest element around this one that scrolls up and down. */
export function findScroller(
  element: Element,
  accepts: (scroller: HTMLElement) => boolean = () => true,
): HTMLElement | null {
  let around = element.parentElement
  while (around && !(/auto|scroll/.test(getComputedStyle(around).overflowY) && accepts(around))) {
    around = around.parentElement
  }
  return around
}
