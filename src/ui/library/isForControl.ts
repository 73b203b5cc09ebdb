import type { SyntheticEvent } from 'react'

/**
 * Whether a click or press in a row or tile belongs to a control in it, or to a menu that it
 * has opened. Then it is no click on the row, and starts no drag.
 */
export function isForControl({ target, currentTarget }: SyntheticEvent): boolean {
  if (!(target instanceof Element) || !currentTarget.contains(target)) return true
  const control = target.closest('button, a, input')
  return control !== null && control !== currentTarget && currentTarget.contains(control)
}
