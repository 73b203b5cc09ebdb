import type { SyntheticEvent } from 'react'

/**
 * Whether a click or press in a row or tile belongs to a control in it, or to a menu that it
 * has opened. Then it is no click on the row, and starts no drag. A button that is marked with
 * `data-for-row` is a part of the row.
 */
export function isForControl({ target, currentTarget }: SyntheticEvent): boolean {
  if (!(target instanceof Element) || !currentTarget.contains(target)) return true
  const control = target.closest('button:not([data-for-row]), a, input')
  return control !== null && control !== currentTarget && currentTarget.contains(control)
}
