import { readingKey } from '../text/readingKey.ts'
import {
  answersByName,
  askingForOldNames,
  fillTemplate,
  type RuntimeAnswers,
  type RuntimeVariable,
  resolveVariables,
  type VariableMap,
} from '../text/variables.ts'
import type { SkillFill } from './skillBuild.ts'

/** Fills the texts of one build; what it meets on the way adds up in its two lists. */
type SkillFiller = {
  fill: SkillFill
  /** The ask-each-time variables met so far. */
  runtime: RuntimeVariable[]
  /** Those of them that got neither an answer nor a default. */
  missing: string[]
}

/**
 * Unlike in a prompt, an ask-each-time variable without an answer keeps its token,
 * and its default is used only when the answers ask for defaults.
 */
export function createSkillFiller(
  variables: VariableMap,
  { values, useDefaults = false }: RuntimeAnswers = {},
): SkillFiller {
  const answers = answersByName(values)
  const met = new Map<string, RuntimeVariable>()
  const runtime: RuntimeVariable[] = []
  const missing: string[] = []

  function fill(text: string) {
    const resolved = askingForOldNames(resolveVariables(text, variables), Object.keys(values ?? {}))
    const unresolved = [...resolved.unresolved]
    for (const variable of resolved.runtime) {
      const key = readingKey(variable.name)
      if (met.has(key)) continue
      met.set(key, variable)
      runtime.push(variable)
    }
    const filled = fillTemplate(resolved.template ?? [resolved.text], (slot) => {
      const key = readingKey(slot)
      const { name, hasDefault, default: value } = met.get(key)!
      const answer = answers.get(key)
      if (answer?.trim()) return answer
      if (answer === undefined && useDefaults && hasDefault && value !== null) return value
      // A blank answer was a choice: the name is without a value, but not missing.
      const list = answer === undefined ? missing : unresolved
      if (!list.includes(name)) list.push(name)
      return `{{${name}}}`
    })
    return { text: filled, unresolved }
  }

  return { fill, runtime, missing }
}
