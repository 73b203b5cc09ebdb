/**
 * For the `ref` of a pane that has just been drawn: it takes the focus when the control that had
 * it has gone with the pane's last content. Otherwise the keyboard would start over at the top.
 */
export function keepFocus(pane: HTMLElement | null): void {
  if (document.activeElement === document.body) pane?.focus({ preventScroll: true })
}
