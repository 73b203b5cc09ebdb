/**
 * Whether the person is at work in the tab that holds an element. What a page brings up by itself
 * must not take the next keys from anywhere else.
 */
export function isTabInUse(element: Element | null): boolean {
  const panel = element?.closest('[role=tabpanel]')
  return panel?.contains(document.activeElement) ?? false
}
