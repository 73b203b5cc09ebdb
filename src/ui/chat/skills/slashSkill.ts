/** A skill's short name at the start of the message: finding it, and writing it there. */

import { joinFields } from '../../../shared/text/search.ts'
import type { SkillChoice } from './skillChoices.ts'

/** What stands behind a "/" at the very start, also a wide one of an input method; null without one. */
export function slashQuery(draft: string): string | null {
  return /^[/／](\S*)/.exec(draft)?.[1] ?? null
}

/** Names that begin with what was typed come before those that only hold it. */
export function skillsForSlash(choices: readonly SkillChoice[], query: string): SkillChoice[] {
  const wanted = squashed(query)
  const forms = ({ name, slug }: SkillChoice) => [squashed(name), squashed(slug)]
  const begins = (choice: SkillChoice) => forms(choice).some((form) => form.startsWith(wanted))
  const holds = (choice: SkillChoice) => forms(choice).some((form) => form.includes(wanted))
  return [
    ...choices.filter(begins),
    ...choices.filter((choice) => !begins(choice) && holds(choice)),
  ]
}

/** How long the skill's name and its "/" are at the start of the draft; 0 without them. */
export function skillTokenLength(draft: string, skill: SkillChoice | null): number {
  if (!skill) return 0
  const token = tokenOf(skill)
  return draft.startsWith(token) && /^\s|^$/.test(draft.slice(token.length)) ? token.length : 0
}

/** The skill whose name is written out at the start of the draft, with something behind it. */
export function namedSkill(draft: string, choices: readonly SkillChoice[]): SkillChoice | null {
  const word = /^\S+(?=\s)/.exec(draft)?.[0]
  return choices.find((choice) => tokenOf(choice) === word) ?? null
}

export function draftWithPickedSkill(draft: string, skill: SkillChoice): string {
  return `${tokenOf(skill)} ${draft.replace(/^[/／]\S*\s*/, '')}`
}

/** For a skill that was changed elsewhere than in the draft. */
export function draftAfterSkillChange(
  draft: string,
  from: SkillChoice | null,
  to: SkillChoice | null,
): string {
  const length = skillTokenLength(draft, from)
  if (length === 0) return draft
  const rest = draft.slice(length)
  return to ? tokenOf(to) + rest : rest.trimStart()
}

function tokenOf({ slug }: SkillChoice): string {
  return `/${slug}`
}

function squashed(text: string): string {
  return joinFields([text]).replace(/[\s_-]/g, '')
}
