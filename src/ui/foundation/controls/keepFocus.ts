/**
 * For the `ref` of a screen or pane that has just been drawn: it takes the focus when the control
 * that had it has gone with the last content. Otherwise the keyboard would start over at the top.
 */
export function keepFocus(pane: HTMLElement | null): void {
  if (document.activeElement === document.body) pane?.focus({ preventScroll: true })
}
