/**
 * The list of values that a variable offers, while it is edited. A row keeps its key wherever it
 * moves: so the default stays with its row, not with a text.
 */
import { type ChoiceList, normalizeChoiceList } from '../../shared/text/choices.ts'

export interface ChoiceRow {
  key: string
  text: string
  label: string
}

export function newChoiceRow(text = '', label = ''): ChoiceRow {
  return { key: crypto.randomUUID(), text, label }
}

export function choiceRowsFrom({ choices, choiceLabels }: ChoiceList): ChoiceRow[] {
  return choices.map((choice, index) => newChoiceRow(choice, choiceLabels[index]))
}

/** What is saved: blank and repeated values are left out. */
export function choiceListFrom(rows: readonly ChoiceRow[]): ChoiceList {
  return normalizeChoiceList(
    rows.map(({ text }) => text),
    rows.map(({ label }) => label),
  )
}

/** The rows that are saved, any of which can be the default. */
export function defaultCandidates(rows: readonly ChoiceRow[]): ChoiceRow[] {
  const values = new Set(['']) // no value
  return rows.filter(({ text }) => {
    const value = text.trim()
    return !values.has(value) && values.add(value)
  })
}

/** Null where no default is in force. */
export function listDefaultText(
  rows: readonly ChoiceRow[],
  defaultKey: string | null,
): string | null {
  return (
    defaultCandidates(rows)
      .find(({ key }) => key === defaultKey)
      ?.text.trim() ?? null
  )
}

/** Swaps a row with its neighbour. */
export function moveRow(
  rows: readonly ChoiceRow[],
  index: number,
  step: -1 | 1,
): readonly ChoiceRow[] {
  const moved = [...rows]
  moved.splice(index + step, 0, ...moved.splice(index, 1))
  return moved
}

const LABEL_COLUMN_MIN_CHARS = 4
const LABEL_COLUMN_MAX_CHARS = 14

/** How wide the labels stand beside their values. */
export function labelColumnWidth(rows: readonly ChoiceRow[]): string {
  const longest = Math.max(0, ...rows.map(({ label }) => label.trim().length))
  const characters = Math.min(LABEL_COLUMN_MAX_CHARS, Math.max(LABEL_COLUMN_MIN_CHARS, longest))
  return `calc(${characters} * 0.8ch + 1.75rem)`
}
