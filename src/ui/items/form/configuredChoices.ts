import { compareText } from '../../foundation/textOrder.ts'

/** The categories or block types to choose from. One that has left the person's list stands first. */
export function configuredChoices(configured: readonly string[], current: string): string[] {
  const sorted = configured.toSorted(compareText)
  return current === '' || configured.includes(current) ? sorted : [current, ...sorted]
}
