import { compareCodeUnits } from '../../shared/compareCodeUnits.ts'

/** The order of the person's language. */
export function compareText(a: string, b: string): number {
  return a.localeCompare(b)
}

const names = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })

/** The order of names in a list to choose from: whatever their case, and 2 before 10. */
export function compareNames(a: string, b: string): number {
  return names.compare(a.trim(), b.trim()) || compareCodeUnits(a, b)
}
