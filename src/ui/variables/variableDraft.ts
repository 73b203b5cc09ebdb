import type { Variable } from '../../shared/items.ts'
import { sameValue } from '../../shared/saves/sameValue.ts'
import { variableChoicesProblem } from '../../shared/text/choices.ts'
import { isValidVariableName } from '../../shared/text/variables.ts'
import { type Edits, startEdits } from '../items/form/edits.ts'
import {
  type ChoiceRow,
  choiceListFrom,
  choiceRowsFrom,
  listDefaultText,
  newChoiceRow,
} from './choiceRows.ts'

/** A variable as it stands in its form. What is switched off or out of sight is kept. */
export interface VariableDraft {
  name: string
  /** The value, or the default text of a variable that asks each time. */
  value: string
  description: string
  /** It asks each time. */
  runtime: boolean
  hasDefault: boolean
  /** It offers a list of values. */
  hasChoices: boolean
  choicesOnly: boolean
  rows: readonly ChoiceRow[]
  /** The row with the default of the list. */
  defaultKey: string | null
}

export function newVariableDraft(name = ''): VariableDraft {
  return {
    name,
    value: '',
    description: '',
    runtime: false,
    hasDefault: false,
    hasChoices: false,
    choicesOnly: false,
    rows: [],
    defaultKey: null,
  }
}

export function variableDraftOf(variable: Variable): VariableDraft {
  const { name, value, description, runtime, hasDefault, hasChoices, choicesOnly } = variable
  const rows = choiceRowsFrom(variable)
  const defaultRow = hasChoices && hasDefault && rows.find(({ text }) => text === value)
  return {
    ...{ name, value, description, runtime, hasDefault, hasChoices, choicesOnly },
    rows,
    defaultKey: defaultRow ? defaultRow.key : null,
  }
}

/** All of the variable, as it is saved. */
export function variableInput({ rows, defaultKey, ...draft }: VariableDraft) {
  const input = { ...draft, name: draft.name.trim(), ...choiceListFrom(rows) }
  if (!asksFromList(draft)) return input
  const listDefault = listDefaultText(rows, defaultKey)
  return { ...input, value: listDefault ?? draft.value, hasDefault: listDefault !== null }
}

/** Whether a save would change nothing. */
export function isUntouched({ draft, began }: Edits<VariableDraft>): boolean {
  return sameValue(variableInput(draft), variableInput(began))
}

/**
 * Takes in what others have made of it while nothing is changed here: a value, its list and its
 * default mean something only together. As long as they have changed nothing, the form keeps what
 * is only begun, such as a space in the name or an empty row.
 */
export function followVariable(edits: Edits<VariableDraft>, stored: VariableDraft) {
  const isNew = !isUntouched({ draft: stored, began: edits.began })
  return isNew && isUntouched(edits) ? startEdits(stored) : edits
}

export function asksFromList({ runtime, hasChoices }: Pick<Variable, 'runtime' | 'hasChoices'>) {
  return runtime && hasChoices
}

/** Whether a new variable holds anything that the person would miss. */
export function isStarted({ name, value, description, runtime }: VariableDraft): boolean {
  return name.trim() !== '' || value !== '' || description !== '' || runtime
}

export function canBeSaved(draft: VariableDraft): boolean {
  return isValidVariableName(draft.name) && variableChoicesProblem(variableInput(draft)) === null
}

/** A default text becomes the first value of the list, and back. */
export function switchList(draft: VariableDraft, hasChoices: boolean): Partial<VariableDraft> {
  const { rows, defaultKey, hasDefault, value } = draft
  if (!hasChoices) {
    const listDefault = listDefaultText(rows, defaultKey)
    return listDefault === null
      ? { hasChoices }
      : { hasChoices, value: listDefault, hasDefault: true }
  }
  if (rows.length > 0) return { hasChoices }
  const first = newChoiceRow(hasDefault ? value.trim() : '')
  return { hasChoices, rows: [first], defaultKey: first.text === '' ? null : first.key }
}
