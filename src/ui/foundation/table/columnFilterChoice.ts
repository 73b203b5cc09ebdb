// What a column's filter is set to: the chosen values, or null for no filter. Values that
// another filter hides for now stay chosen.

export type ChosenValues = ReadonlySet<string> | null

/** How the filter lists a value. */
export function filterValueLabel(value: string): string {
  return value === '' ? '(Blanks)' : value
}

export function isChosen(chosen: ChosenValues, value: string): boolean {
  return chosen === null || chosen.has(value)
}

/** Ticks or unticks one of the values that the column offers. */
export function toggleValue(
  chosen: ChosenValues,
  offered: readonly string[],
  value: string,
): ChosenValues {
  return withoutNeed((chosen ?? new Set(offered)).symmetricDifference(new Set([value])), offered)
}

/** Keeps only what a search in the filter lists. */
export function chooseListed(
  chosen: ChosenValues,
  offered: readonly string[],
  listed: readonly string[],
): ChosenValues {
  return withoutNeed(new Set(listed.filter((value) => isChosen(chosen, value))), offered)
}

/** A choice of all that is offered is no filter. */
function withoutNeed(chosen: ReadonlySet<string>, offered: readonly string[]): ChosenValues {
  return offered.every((value) => chosen.has(value)) ? null : chosen
}
