/** Whether this is an installed build. So far Brindlewick only runs from its sources. */
export function isPackaged(): boolean {
  return false
}
