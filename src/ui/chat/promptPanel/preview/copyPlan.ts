import type { FinishedEntry } from '../../../items/text/finishedEntry.ts'

/** How the finished text of an entry goes on. */
export type CopyPlan =
  /** As it is written: a document or a Skill. */
  | { kind: 'source'; text: string }
  /** The markdown of blocks. */
  | { kind: 'text'; text: string }
  /** Some of its variables ask each time. */
  | { kind: 'ask' }
  /** A Skill that can't be used yet. */
  | { kind: 'refused'; problems: string[] }

export function planCopy(finished: FinishedEntry, isAnswered = false): CopyPlan {
  const { text, format, skill, runtime, template, preview } = finished
  if (format === 'markdown') return { kind: 'source', text }
  if (skill) {
    if (!isAnswered && runtime.length > 0) return { kind: 'ask' }
    const problems = skill.problems.map(({ message }) => message)
    return problems.length > 0 ? { kind: 'refused', problems } : { kind: 'source', text }
  }
  return template && runtime.length > 0
    ? { kind: 'ask' }
    : { kind: 'text', text: (preview ?? finished).text }
}
