/** A variable's list of choices: cleaned values, each with a label that may be empty. */

import { cutText } from '../cutText.ts'
import type { Variable } from '../items.ts'

export const MAX_VARIABLE_CHOICES = 100
export const MAX_VARIABLE_CHOICE_LENGTH = 500
export const MAX_VARIABLE_CHOICE_LABEL_LENGTH = 100

/** `choiceLabels` holds one label for each value, in the same order. */
export type ChoiceList = Pick<Variable, 'choices' | 'choiceLabels'>

export type ChoiceSettings = Pick<
  Variable,
  'value' | 'runtime' | 'hasDefault' | 'hasChoices' | 'choices'
> & { choiceLabels?: string[] }

/** The value as a list keeps it; null when nothing is left of it. */
export function cleanChoice(value: unknown): string | null {
  return cleanText(value, MAX_VARIABLE_CHOICE_LENGTH) || null
}

function cleanChoiceLabel(label: unknown): string {
  return cleanText(label, MAX_VARIABLE_CHOICE_LABEL_LENGTH)
}

/** Cleans a list; a blank or repeated value drops out together with its label. */
export function normalizeChoiceList(
  values: readonly unknown[],
  labels: readonly unknown[] = [],
): ChoiceList {
  const labelOfValue = new Map<string, string>()
  for (const [index, raw] of values.entries()) {
    if (labelOfValue.size === MAX_VARIABLE_CHOICES) break
    const value = cleanChoice(raw)
    if (value === null || labelOfValue.has(value)) continue
    labelOfValue.set(value, cleanChoiceLabel(labels[index]))
  }
  return { choices: [...labelOfValue.keys()], choiceLabels: [...labelOfValue.values()] }
}

/** Labels for new values, one for each: every value keeps the label that it had before. */
export function relabelChoices(values: readonly unknown[], previous: ChoiceList): string[] {
  return values.map((raw) => {
    const index = previous.choices.indexOf(cleanChoice(raw) ?? '')
    return previous.choiceLabels[index] ?? ''
  })
}

export function hasChoiceLabels(labels: readonly string[] | undefined): boolean {
  return labels?.some((label) => label !== '') ?? false
}

export function choiceOptions(
  values: readonly string[],
  labels?: readonly string[],
): { value: string; label: string }[] {
  return values.map((value, index) => ({ value, label: labels?.[index] ?? '' }))
}

/** Reads a list as it is stored; a text that can't be read is an empty list. */
export function parseStoredChoiceList(
  choices: string | null | undefined,
  labels: string | null | undefined,
): ChoiceList {
  return normalizeChoiceList(parseArray(choices), parseArray(labels))
}

/** The labels as they are stored: the empty text when no value has one. */
export function storedChoiceLabels(labels: readonly string[] | undefined): string {
  return hasChoiceLabels(labels) ? JSON.stringify(labels) : ''
}

/** Why an ask-each-time variable can't be saved with this list, or null. */
export function variableChoicesProblem(
  settings: Omit<ChoiceSettings, 'choiceLabels'>,
): string | null {
  const { runtime, hasChoices, hasDefault, value, choices } = settings
  if (!runtime || !hasChoices) return null
  if (choices.length === 0) return 'A list needs at least one value.'
  if (!hasDefault || choices.includes(value)) return null
  return `The default must be one of the list's values: ${quotedChoices(choices)}.`
}

/** Makes the settings of a stored or imported variable consistent, refusing nothing. */
export function settleVariableChoices<Settings extends ChoiceSettings>(
  settings: Settings,
): Settings {
  const { choices, choiceLabels } = normalizeChoiceList(settings.choices, settings.choiceLabels)
  const hasChoices = settings.hasChoices && choices.length > 0
  const refusesDefault = settings.runtime && hasChoices && !choices.includes(settings.value)
  return {
    ...settings,
    hasChoices,
    hasDefault: settings.hasDefault && !refusesDefault,
    choices,
    ...(settings.choiceLabels && { choiceLabels }),
  }
}

export function quotedChoices(choices: readonly string[]): string {
  return choices.map((choice) => `"${choice}"`).join(', ')
}

function cleanText(text: unknown, maxLength: number): string {
  return typeof text === 'string' ? cutText(text.trim(), maxLength).trim() : ''
}

function parseArray(text: string | null | undefined): unknown[] {
  if (!text) return []
  try {
    const value: unknown = JSON.parse(text)
    return Array.isArray(value) ? value : []
  } catch {
    return []
  }
}
