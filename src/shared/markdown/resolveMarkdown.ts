import {
  type ResolvedText,
  type RuntimeAnswers,
  resolveVariables,
  type VariableMap,
} from '../text/variables.ts'
import { sealPlainSigns } from './pastedText.ts'
import { seal } from './sealedText.ts'
import { writtenText } from './writtenText.ts'

/**
 * A stored text as it reads once it is used. Values come in after it was read: they are typed in
 * plain boxes, so no backslash in them is ours. Its preview is markdown, in which they are sealed.
 */
export function resolveMarkdown(
  markdown: string,
  variables: VariableMap,
  answers?: RuntimeAnswers,
): ResolvedText {
  const { text, template } = resolveVariables(markdown, sealedValues(variables))
  return {
    ...resolveVariables(writtenText(markdown), variables, answers),
    preview: { text, ...(template && { template }) },
  }
}

const sealed = new WeakMap<VariableMap, VariableMap>()

/** What is asked each time is sealed once it is answered. */
function sealedValues(variables: VariableMap): VariableMap {
  const known = sealed.get(variables)
  if (known) return known
  const values: VariableMap = new Map()
  for (const [name, variable] of variables) {
    if (typeof variable === 'string') values.set(name, sealedValue(variable))
    else if (variable.runtime) values.set(name, variable)
    else values.set(name, { ...variable, value: sealedValue(variable.value) })
  }
  sealed.set(variables, values)
  return values
}

/** Stars right beside a space mean nothing, but a value may begin or end with one. */
function sealedValue(value: string): string {
  return value === '' ? seal('') : sealPlainSigns(value).replace(/^[ \t]+(?=.*$)|\s+$/g, seal)
}
