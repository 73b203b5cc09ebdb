/**
 * Variables in prompt texts, written {{name}}. A fixed variable is replaced by its
 * value, which may hold variables in turn; an ask-each-time ("runtime") variable
 * leaves a slot that is filled from the person's answers, its default or a placeholder.
 */

import { AppError } from '../errors.ts'
import type { Variable } from '../items.ts'
import { hasChoiceLabels, quotedChoices } from './choices.ts'
import { readingKey } from './readingKey.ts'

/** A token with its inner text; "{{!" opens a hidden comment instead. */
export const VARIABLE_TOKEN_RE = /\{\{(?!!)([^{}]+)\}\}/g

// Short values that hold each other many times can stand for a text larger than any
// memory. These bounds, on what variables add to a text, lie far above what a prompt needs.
export const MAX_FILLED_LENGTH = 20_000_000
const MAX_FILLED_SLOTS = 200_000

/** Variables by their exact name; a plain text is a fixed variable with that value. */
export type VariableMap = Map<string, Variable | string>

export type RuntimeVariable = {
  name: string
  hasDefault: boolean
  default: string | null
  /** These three only where a list of choices is switched on. */
  choices?: string[]
  choiceLabels?: string[]
  choicesOnly?: boolean
}

type RuntimeSlot = { runtime: string; inRow?: true }
export type RuntimeTemplate = (string | RuntimeSlot)[]

/** Answers by variable name, matched trimmed and as a reader does; only texts count. */
export type RuntimeAnswers = {
  values?: Readonly<Record<string, unknown>>
  useDefaults?: boolean
}

export type ResolvedText = {
  text: string
  /** Unknown and circular variables. */
  unresolved: string[]
  runtime: RuntimeVariable[]
  /** Ask-each-time variables that still need an answer. */
  missing: string[]
  /** Only when `runtime` isn't empty. */
  template?: RuntimeTemplate
  /** The same as markdown, to be shown and copied: with marks between its blocks. */
  preview?: MarkdownText
}

export type MarkdownText = { text: string; template?: RuntimeTemplate }

export class FilledTextTooLongError extends AppError {
  constructor() {
    super(
      400,
      'This text gets too long when its variables are filled in. Look for variables that hold each other many times.',
    )
  }
}

export function variableTokenName(inner: string): string {
  return inner.trim() || inner.slice(-1)
}

export function isValidVariableName(name: string): boolean {
  return name.trim() !== '' && !/[{}]/.test(name)
}

/**
 * The names of a text's tokens in order of first use, each as it is spelled: there may be a variable
 * for every spelling. Strip comments first to ignore theirs.
 */
export function extractVariableNames(text: string): string[] {
  const tokens = text.matchAll(VARIABLE_TOKEN_RE)
  return [...new Set(Array.from(tokens, ([, inner]) => variableTokenName(inner)))]
}

/** Adds a name unless one that reads the same is there already. */
export function addName(names: Map<string, string>, name: string): void {
  const key = readingKey(name)
  if (!names.has(key)) names.set(key, name)
}

/**
 * A variable whose value is damaged answers no name: an empty value must not pass for it. Two
 * computers that come together may each bring one of the same name; the one changed last counts,
 * on both.
 */
export function buildVariableMap(variables: readonly Variable[]): VariableMap {
  const byName = new Map<string, Variable>()
  for (const variable of variables) {
    const held = byName.get(variable.name)
    const isOlder = held !== undefined && variable.updatedAt < held.updatedAt
    if (!variable.unreadable && !isOlder) byName.set(variable.name, variable)
  }
  return byName
}

export function resolveVariables(
  text: string,
  variables: VariableMap,
  answers?: RuntimeAnswers,
): ResolvedText {
  const lookup = createVariableLookup(variables)
  const { unresolved, runtime, fixed } = walkVariables(extractVariableNames(text), lookup)
  const template = expandText(text, lookup, fixed)
  const filled = fillRuntimeValues(template, runtime, answers)
  return { ...filled, unresolved, runtime, ...(runtime.length > 0 && { template }) }
}

/**
 * A variable may get another name while somebody fills in its value. The text is still to ask for these
 * names where they stand in it.
 */
export function askingForOldNames<Resolved extends Omit<ResolvedText, 'missing'>>(
  resolved: Resolved,
  names: readonly string[],
): Resolved {
  const asked = new Map(names.map((name) => [readingKey(name), name]))
  const oldName = (name: string) => asked.get(readingKey(name))
  const old = resolved.unresolved.flatMap((name) => oldName(name) ?? [])
  if (old.length === 0) return resolved
  const withSlots = ({ text, template = [text] }: MarkdownText) =>
    template.flatMap((part) => (typeof part === 'string' ? slotsIn(part, oldName) : part))
  const { preview } = resolved
  return {
    ...resolved,
    unresolved: resolved.unresolved.filter((name) => oldName(name) === undefined),
    runtime: [
      ...resolved.runtime,
      ...old.map((name) => ({ name, hasDefault: false, default: null })),
    ],
    template: withSlots(resolved),
    ...(preview && { preview: { ...preview, template: withSlots(preview) } }),
  }
}

function slotsIn(text: string, slotOf: (name: string) => string | undefined): RuntimeTemplate {
  // Every second piece is what stood between the braces.
  return text.split(VARIABLE_TOKEN_RE).map((piece, index) => {
    if (index % 2 === 0) return piece
    const runtime = slotOf(variableTokenName(piece))
    return runtime === undefined ? `{{${piece}}}` : { runtime }
  })
}

export function runtimePlaceholder(name: string): string {
  return `[${name}]`
}

export function fillRuntimeValues(
  template: RuntimeTemplate,
  runtime: readonly RuntimeVariable[],
  answers: RuntimeAnswers = {},
): { text: string; missing: string[] } {
  const supplied = answersByName(answers.values)
  const variables = new Map(runtime.map((variable) => [readingKey(variable.name), variable]))
  const text = fillTemplate(template, (name) => {
    const key = readingKey(name)
    const variable = variables.get(key)
    const byDefault = variable?.hasDefault ? variable.default : null
    return supplied.get(key) ?? byDefault ?? runtimePlaceholder(variable?.name ?? name)
  })
  const missing = runtime.filter(
    ({ name, hasDefault }) =>
      !supplied.has(readingKey(name)) && !(answers.useDefaults && hasDefault),
  )
  return { text, missing: missing.map(({ name }) => name) }
}

/** Of a table. A value that is alone in its row may be all of its cells. */
const ROW = /^[ \t>]*\|(?:[^|\n]*\|){2,}[ \t]*$/gm

/** A row ends with its line, and a cell with its bar. */
function inCell(value: string): string {
  return value.replace(/\r\n?|\n/g, '<br>').replace(/(?<!\\)\|/g, '\\|')
}

/** Writes a template out, each slot as `fillSlot` gives it. */
export function fillTemplate(
  template: RuntimeTemplate,
  fillSlot: (name: string) => string,
): string {
  let text = ''
  let inserted = 0
  for (const part of template) {
    if (typeof part === 'string') {
      text += part
      continue
    }
    const value = part.inRow ? inCell(fillSlot(part.runtime)) : fillSlot(part.runtime)
    inserted += value.length
    if (inserted > MAX_FILLED_LENGTH) throw new FilledTextTooLongError()
    text += value
  }
  return text
}

/** The answers that are texts, by what a reader takes for the name; the later of two wins. */
export function answersByName(values: RuntimeAnswers['values']): Map<string, string> {
  const answers = new Map<string, string>()
  for (const [name, answer] of Object.entries(values ?? {})) {
    if (typeof answer === 'string') answers.set(readingKey(name.trim()), answer)
  }
  return answers
}

/** The first answer that its variable's list doesn't allow, as a message; or null. */
export function runtimeValuesProblem(
  runtime: readonly RuntimeVariable[],
  values: RuntimeAnswers['values'],
): string | null {
  const answers = answersByName(values)
  for (const { name, choices, choicesOnly } of runtime) {
    const answer = answers.get(readingKey(name))
    if (answer === undefined || !choicesOnly || !choices || choices.includes(answer)) continue
    return `"${answer}" isn't allowed for "${name}": it must be one of ${quotedChoices(choices)}.`
  }
  return null
}

export type KnownVariable = Omit<Variable, 'id' | 'description' | 'createdAt' | 'updatedAt'> & {
  /** The names in its value, kept once they have been read. */
  names?: string[]
}

/** Finds the variables of a map by the names in texts. Make it once to judge many texts. */
export type VariableLookup = (name: string) => KnownVariable | undefined

export function createVariableLookup(variables: VariableMap): VariableLookup {
  const known = Array.from(variables, ([name, variable]) => {
    const fields = typeof variable === 'string' ? { ...FIXED, value: variable } : variable
    return [name, { ...fields, name }] as const
  })
  return lookupByName(known)
}

/**
 * What is named just as in the text goes before what only reads the same, and that before what is the
 * same in capitals.
 */
export function lookupByName<Named>(
  named: Iterable<readonly [name: string, Named]>,
): (name: string) => Named | undefined {
  const exact = new Map(named)
  const [alike, inCapitals] = [readingKey, capitalsKey].map(
    (keyOf) => new Map(Array.from(exact, ([name, it]) => [keyOf(name), it])),
  )
  return (name) =>
    exact.get(name) ?? alike.get(readingKey(name)) ?? inCapitals.get(capitalsKey(name))
}

/** In capitals, "ı" is "I", which reads like "i": "sınır" and "sinir" are two names, but one "SINIR". */
export function capitalsKey(name: string): string {
  return readingKey(name).replaceAll('ı', 'i')
}

/** The `unresolved` list of a text that uses these names, found without building it. */
export function unresolvedNames(names: readonly string[], lookup: VariableLookup): string[] {
  return walkVariables(names, lookup).unresolved
}

const FIXED = {
  runtime: false,
  hasDefault: false,
  hasChoices: false,
  choices: [],
  choiceLabels: [],
  choicesOnly: false,
}

type VariableWalk = {
  unresolved: string[]
  runtime: RuntimeVariable[]
  /** The fixed variables met, each after those that its value needs. */
  fixed: Iterable<KnownVariable>
}

/** Visits every variable that the names lead to once, in the order of an expansion. */
function walkVariables(names: readonly string[], lookup: VariableLookup): VariableWalk {
  const unresolved = new Map<string, string>()
  const runtime = new Map<string, RuntimeVariable>()
  const entered = new Set<KnownVariable>()
  const finished = new Set<KnownVariable>()
  // A stack of our own: a long chain of variables would overflow the program's.
  const chain: { variable?: KnownVariable; names: Iterator<string, undefined> }[] = [
    { names: names.values() },
  ]
  for (let holder = chain.at(-1); holder; holder = chain.at(-1)) {
    const next = holder.names.next()
    if (next.done) {
      chain.pop()
      if (holder.variable) finished.add(holder.variable)
      continue
    }
    const variable = lookup(next.value)
    if (!variable) {
      addName(unresolved, next.value)
    } else if (variable.runtime) {
      const key = readingKey(variable.name)
      if (!runtime.has(key)) runtime.set(key, runtimeVariable(variable))
    } else if (!entered.has(variable)) {
      entered.add(variable)
      variable.names ??= extractVariableNames(variable.value)
      chain.push({ variable, names: variable.names.values() })
    } else if (!finished.has(variable)) {
      addName(unresolved, variable.name) // Its value leads back to itself.
    }
  }
  return { unresolved: [...unresolved.values()], runtime: [...runtime.values()], fixed: finished }
}

function runtimeVariable(variable: KnownVariable): RuntimeVariable {
  const { name, hasDefault, value, hasChoices, choices, choiceLabels, choicesOnly } = variable
  return {
    name,
    hasDefault,
    default: hasDefault ? value : null,
    ...(hasChoices &&
      choices.length > 0 && {
        choices: [...choices],
        ...(hasChoiceLabels(choiceLabels) && {
          choiceLabels: choices.map((_, index) => choiceLabels[index] ?? ''),
        }),
        choicesOnly,
      }),
  }
}

/** Expands the fixed variables in the order given, then the text, each from the ones before. */
function expandText(text: string, lookup: VariableLookup, fixed: Iterable<KnownVariable>) {
  const expansions = new Map<KnownVariable, RuntimeTemplate>()
  let slots = 0

  function expand(source: string): RuntimeTemplate {
    const template: RuntimeTemplate = []
    let written = 0
    let inserted = 0
    const rows = source.matchAll(ROW)
    let row = rows.next().value
    for (const token of source.matchAll(VARIABLE_TOKEN_RE)) {
      const variable = lookup(variableTokenName(token[1]))
      if (!variable) continue // The token stays as written.
      addPart(template, source.slice(written, token.index))
      written = token.index + token[0].length
      while (row && row.index + row[0].length < token.index) row = rows.next().value
      const inRow = row && row.index < token.index && { inRow: true as const }
      if (variable.runtime) {
        addPart(template, { runtime: variable.name, ...inRow })
        continue
      }
      // One without an expansion yet is still being expanded: this value leads back to it.
      const parts = expansions.get(variable) ?? [`[Circular reference: ${variable.name}]`]
      for (const part of parts) {
        if (typeof part === 'string') inserted += part.length
        else slots += 1
        if (inserted > MAX_FILLED_LENGTH || slots > MAX_FILLED_SLOTS) {
          throw new FilledTextTooLongError()
        }
        if (typeof part !== 'string') addPart(template, { ...part, ...inRow })
        else addPart(template, inRow ? inCell(part) : part)
      }
    }
    addPart(template, source.slice(written))
    return template
  }

  for (const variable of fixed) expansions.set(variable, expand(variable.value))
  return expand(text)
}

function addPart(template: RuntimeTemplate, part: string | RuntimeSlot): void {
  const last = template.length - 1
  const before = template[last]
  if (part === '') return
  if (typeof part === 'string' && typeof before === 'string') template[last] = before + part
  else template.push(part)
}
