import { compareText } from '../../foundation/textOrder.ts'

/** The categories to choose from. One that is no longer on the person's list stands first. */
export function categoryChoices(categories: readonly string[], current: string): string[] {
  const sorted = categories.toSorted(compareText)
  return current === '' || categories.includes(current) ? sorted : [current, ...sorted]
}
