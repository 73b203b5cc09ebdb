/** As a `ref`: what an action came to is seen also where it appears beyond the edge. */
export function bringIntoView(element: HTMLElement | null) {
  element?.scrollIntoView({ block: 'nearest' })
}
