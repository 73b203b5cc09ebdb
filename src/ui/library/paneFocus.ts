// The way of the keyboard between a list and the detail pane beside it, which is marked with
// `data-detail-pane`. A screen that waits behind the current one is inert.

/** For an item that was opened by keyboard. */
export function enterPane() {
  document.querySelector<HTMLElement>('[data-detail-pane]:not([inert] *)')?.focus()
}

/** For a pane that is about to close: if the keyboard is in it, it goes back to the open row. */
export function returnToList() {
  if (!document.activeElement?.closest('[data-detail-pane]')) return
  const row = document.querySelector<HTMLElement>('[data-pane-active]:not([inert] *)')
  const place = row ?? document.querySelector('main')
  place?.focus()
  // In a narrow window, the list only shows again when the pane has gone.
  if (document.activeElement !== place) requestAnimationFrame(() => place?.focus())
}
