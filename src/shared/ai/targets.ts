/** What an AI assist request works on: a text to rewrite, or an item to evaluate. */
export const AI_ASSIST_TARGETS = [
  'block',
  'embeddedBlock',
  'staticPrompt',
  'markdownDoc',
  'grade',
  'privacy',
] as const

export type AiAssistTarget = (typeof AI_ASSIST_TARGETS)[number]

/** Their answer is advice to read, not a text that replaces one. */
const AI_EVALUATION_TARGETS = ['grade', 'privacy'] as const

export type AiEvaluationTarget = (typeof AI_EVALUATION_TARGETS)[number]

/** What kind of text an evaluation reads. */
export type EvaluatedKind = 'block' | 'staticPrompt' | 'dynamicPrompt' | 'markdownDoc'

export function isEvaluationTarget(target: string): target is AiEvaluationTarget {
  return (AI_EVALUATION_TARGETS as readonly string[]).includes(target)
}
