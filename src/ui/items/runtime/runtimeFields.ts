// What the boxes of the form "Fill in your values" hold, and what a copy makes of it. Nothing
// here changes what it is given.

import { seal } from '../../../shared/markdown/sealedText.ts'
import { readingKey, readsTheSame } from '../../../shared/text/readingKey.ts'
import { matchesSearch } from '../../../shared/text/search.ts'
import {
  fillTemplate,
  type ResolvedText,
  type RuntimeTemplate,
  type RuntimeVariable,
  runtimePlaceholder,
} from '../../../shared/text/variables.ts'

const MAX_HISTORY_ENTRIES = 200

interface RuntimeField {
  value: string
  /** Whether the person has changed it. */
  touched: boolean
  /** The value used last has come in, if there is one: no later one takes its place. */
  started?: true
}

/** By variable name. */
export type RuntimeFields = ReadonlyMap<string, RuntimeField>

export interface RuntimeHistoryEntry {
  name: string
  value: string
}

export function initialRuntimeFields(runtime: readonly RuntimeVariable[]): RuntimeFields {
  return new Map(runtime.map((it) => [it.name, { value: it.default ?? '', touched: false }]))
}

/** Starts with what the person had typed before. */
export function withTypedValues(fields: RuntimeFields, typed: RuntimeFields): RuntimeFields {
  return new Map([...fields].map(([name, field]) => [name, typed.get(name) ?? field]))
}

/** Starts each box with the value used last, unless the person was quicker. */
export function withRememberedValues(
  fields: RuntimeFields,
  remembered: ReadonlyMap<string, readonly string[]>,
): RuntimeFields {
  return new Map(
    [...fields].map(([name, field]) => {
      if (field.touched || field.started) return [name, field]
      const value = remembered.get(name)?.[0] || field.value
      return [name, { value, touched: false, started: true }]
    }),
  )
}

/** Takes back what was only remembered. */
export function withoutRememberedValue(
  fields: RuntimeFields,
  { name, default: byDefault }: RuntimeVariable,
): RuntimeFields {
  const field = fields.get(name)
  if (!field || field.touched) return fields
  return new Map(fields).set(name, { ...field, value: byDefault ?? '' })
}

export function runtimeFieldValue(fields: RuntimeFields, name: string): string {
  return fields.get(name)?.value ?? ''
}

export function setRuntimeFieldValue(
  fields: RuntimeFields,
  name: string,
  value: string,
): RuntimeFields {
  return new Map(fields).set(name, { value, touched: true })
}

/** Whoever types the label of a choice means its value, unless others have the same label. */
export function withNamedChoices(
  fields: RuntimeFields,
  runtime: readonly RuntimeVariable[],
): RuntimeFields {
  const named = new Map(fields)
  for (const { name, choices = [], choiceLabels = [] } of runtime) {
    const typed = runtimeFieldValue(fields, name).trim()
    const [value, ...others] = choices.filter((_, index) => {
      const label = choiceLabels[index]
      return label && readsTheSame(label, typed)
    })
    if (value !== undefined && others.length === 0 && !choices.includes(typed)) {
      named.set(name, { value, touched: true })
    }
  }
  return named
}

/** Whether the person has written anything. */
export function hasAnswers(fields: RuntimeFields): boolean {
  return [...fields.values()].some(({ touched }) => touched)
}

/** Those for which the person has written something. */
export function typedNames(fields: RuntimeFields): string[] {
  return [...fields].flatMap(([name, { touched, value }]) => (touched && value !== '' ? name : []))
}

/** Whether the box still holds the value used last. */
export function isFromLastTime(
  fields: RuntimeFields,
  { name, default: byDefault }: RuntimeVariable,
): boolean {
  const field = fields.get(name)
  return field !== undefined && !field.touched && field.value !== (byDefault ?? '')
}

/** By variable name. An emptied box answers only where it takes the place of a default. */
export function runtimeAnswers(
  runtime: readonly RuntimeVariable[],
  fields: RuntimeFields,
): ReadonlyMap<string, string> {
  return new Map(
    runtime
      .map(({ name, hasDefault }) => ({ name, hasDefault, value: runtimeFieldValue(fields, name) }))
      .filter(({ value, hasDefault }) => value !== '' || hasDefault)
      .map(({ name, value }) => [name, value]),
  )
}

/**
 * The text to copy. What stands in the boxes is sealed in it: people type and paste there what
 * is no markdown. An emptied box of a variable with a default stands for nothing; one without
 * a default keeps its placeholder.
 */
export function runtimeFinalText(
  template: RuntimeTemplate,
  runtime: readonly RuntimeVariable[],
  fields: RuntimeFields,
): string {
  const answers = runtimeAnswers(runtime, fields)
  const values = new Map(
    runtime.map(({ name }) => [
      readingKey(name),
      seal(answers.get(name) ?? runtimePlaceholder(name)),
    ]),
  )
  return fillTemplate(
    template,
    (name) => values.get(readingKey(name)) ?? seal(runtimePlaceholder(name)),
  )
}

/** The same for a text that may have changed since it was asked for its values. */
export function answeredText(
  { runtime, ...resolved }: ResolvedText,
  values: Record<string, string>,
): string {
  const { text, template } = resolved.preview ?? resolved
  if (!template) return text
  let fields = initialRuntimeFields(runtime)
  for (const [name, value] of Object.entries(values)) {
    fields = setRuntimeFieldValue(fields, name, value)
  }
  return runtimeFinalText(template, runtime, fields)
}

/** What to remember. An untouched default isn't: it may be another one next time. */
export function runtimeHistoryEntries(
  runtime: readonly RuntimeVariable[],
  fields: RuntimeFields,
): RuntimeHistoryEntry[] {
  return runtime
    .filter((variable) => fields.get(variable.name)?.touched || isFromLastTime(fields, variable))
    .slice(0, MAX_HISTORY_ENTRIES)
    .map(({ name }) => ({ name, value: runtimeFieldValue(fields, name) }))
}

/**
 * A closed list of choices takes no other value, not even one that it had before. Nor does an older
 * one take the place of the last: it was meant for another text.
 */
export function usableRememberedValues(
  { choices, choicesOnly }: RuntimeVariable,
  remembered: readonly string[],
): string[] {
  const isUsable = (value: string) => !choices || !choicesOnly || choices.includes(value)
  return remembered.slice(0, 1).every(isUsable) ? remembered.filter(isUsable) : []
}

/** The remembered values that are worth a button. */
export function pickListValues(
  remembered: readonly string[],
  value: string,
  choices: readonly string[] = [],
): string[] {
  return remembered.filter((it) => it !== '' && it !== value && !choices.includes(it))
}

export interface ChoiceOption {
  value: string
  label: string
}

/** The options that hold the typed text in their value or label. */
export function matching(options: readonly ChoiceOption[], typed: string): ChoiceOption[] {
  return options.filter(
    ({ value, label }) => matchesSearch(typed, value) || matchesSearch(typed, label),
  )
}
