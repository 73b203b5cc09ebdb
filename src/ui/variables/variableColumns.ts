/*
 * Tells the variables table what its columns show, what they sort by and which variables a search
 * finds. Text and sort key are separate, because what people read is not what orders well.
 */
import type { LibraryVariable } from '../../shared/schemas/variables.ts'
import { choiceOptions } from '../../shared/text/choices.ts'
import { matchesSearch } from '../../shared/text/search.ts'
import { dateLabel } from '../foundation/dates.ts'
import type { Columns } from '../foundation/table/columns.ts'

/**
 * `as const` keeps the names as literal types; without it, `VariableColumn` would be any string.
 */
export const SORT_KEYS = ['name', 'value', 'updatedAt'] as const
type VariableColumn = (typeof SORT_KEYS)[number]

export const VARIABLE_COLUMNS: Columns<LibraryVariable, VariableColumn> = {
  name: {
    label: 'Name',
    textOf: ({ name }) => name,
    sortOf: ({ name }) => name,
  },
  value: {
    label: 'Value',
    textOf: shownValue,
    // Sorts by the stored value, even where `shownValue` gives a dash.
    sortOf: ({ value }) => value,
  },
  updatedAt: {
    label: 'Updated',
    textOf: ({ updatedAt }) => dateLabel(updatedAt),
    sortOf: ({ updatedAt }) => updatedAt,
    isOrdered: true,
  },
}

/**
 * With `runtime` on and `hasDefault` off, a kept value such as `calm` is hidden behind the dash.
 * Without `runtime`, `hasDefault` has no say.
 */
export function shownValue({ runtime, hasDefault, value }: LibraryVariable): string {
  return (runtime && !hasDefault) || value === '' ? '—' : value
}

/** What the list of a variable calls its default; empty when it has no name for it. */
export function shownLabel(variable: LibraryVariable): string {
  const { runtime, hasDefault, hasChoices, choices, choiceLabels, value } = variable
  if (!runtime || !hasChoices || !hasDefault) return ''
  return choiceOptions(choices, choiceLabels).find((option) => option.value === value)?.label ?? ''
}

/** Its name may have been copied from a text, braces and all. */
export function matchesVariable({ name, value, description }: LibraryVariable, query: string) {
  // The description is searched too, though no column shows it.
  return [`{{${name}}}`, value, description].some((text) => matchesSearch(query, text))
}
