import {
  type ResolvedText,
  type RuntimeAnswers,
  resolveVariables,
  type VariableMap,
} from '../text/variables.ts'
import { sealPlainSigns } from './pastedText.ts'
import { seal } from './sealedText.ts'
import { valuesInFormats } from './valuesInFormats.ts'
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
  const { text, template } = resolveVariables(
    markdown,
    valuesInFormats(markdown, sealedValues(variables)),
  )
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
    if (typeof variable === 'string') values.set(name, sealValue(variable))
    else if (variable.runtime) values.set(name, variable)
    else values.set(name, { ...variable, value: sealValue(variable.value) })
  }
  sealed.set(variables, values)
  return values
}

/**
 * A variable's value in markdown. Stars right beside a space mean nothing, but a value may begin or
 * end with one. Several lines may be a list or code, which ends with its last line break.
 */
export function sealValue(value: string): string {
  if (value === '') return seal('')
  const sealed = sealPlainSigns(value)
  return value.trim().includes('\n') ? sealed : sealed.replace(/^[ \t]+|\s+$/g, seal)
}
