/**
 * For a detail pane (marked with `data-detail-pane`) that is about to close: if the keyboard is
 * in it, it goes back to the row that the pane shows.
 */
export function returnToList() {
  if (!document.activeElement?.closest('[data-detail-pane]')) return
  const row = document.querySelector<HTMLElement>('[data-pane-active] [data-for-row]')
  const place = row ?? document.querySelector('main')
  place?.focus()
}
