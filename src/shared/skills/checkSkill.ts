/*
 * Collects what is wrong with a prepared Skill, as problems and as milder warnings, together with
 * its size. checkPrepared gathers the findings on the name, the description, the other fields and
 * the text, in that order, and the helpers share no state. Lengths are counted with charCount, so
 * an emoji outside the basic plane is one character. Several messages spell out their limit as a
 * number, so a changed constant in the limits needs its message changed too.
 */
import type { SkillFields } from '../items.ts'
import { charCount, skillCounts } from './counts.ts'
import {
  SKILL_ALLOWED_TOOLS_MAX,
  SKILL_COMPATIBILITY_MAX,
  SKILL_DESCRIPTION_LIMIT,
  SKILL_FRONT_MATTER_MAX,
  SKILL_LICENSE_MAX,
  SKILL_LINE_NOTE_AT,
  SKILL_METADATA_KEY_MAX,
  SKILL_METADATA_MAX_ENTRIES,
  SKILL_METADATA_VALUE_MAX,
} from './limits.ts'
import type {
  PreparedSkill,
  SkillBuild,
  SkillBuildInput,
  SkillMessage,
  SkillMessageField,
} from './skillBuild.ts'
import { checkSkillName } from './skillName.ts'

type SkillChecks = Pick<SkillBuild, 'problems' | 'warnings' | 'characters' | 'lines'>

/**
 * Returns findings and throws nothing for a rule that is broken, so one call can report several
 * problems at once.
 */
export function checkPrepared(input: SkillBuildInput, prepared: PreparedSkill): SkillChecks {
  const name = checkSkillName(prepared.fields.name, input.itemName)
  // Counted before the lists are built, because textWarnings needs the number of lines. The same
  // counts are spread into the result.
  const counts = skillCounts(prepared.text)
  return {
    problems: [
      ...name.problems,
      ...descriptionProblems(input, prepared.description),
      ...fieldProblems(prepared.fields),
      ...textProblems(input, prepared),
    ],
    warnings: [
      ...name.warnings,
      ...descriptionWarnings(input, prepared.description),
      ...textWarnings(input, prepared, counts.lines),
    ],
    ...counts,
  }
}

/**
 * An empty description gives one problem and ends the check, as its length no longer matters.
 */
function descriptionProblems(input: SkillBuildInput, description: string): SkillMessage[] {
  if (saysNothing(input, description)) {
    const message = 'A Skill needs a description: what it does and when to use it.'
    return [{ code: 'description-empty', field: 'description', message }]
  }
  const problems: SkillMessage[] = []
  const length = charCount(description)
  if (length > SKILL_DESCRIPTION_LIMIT) {
    problems.push({
      code: 'description-too-long',
      field: 'description',
      message: `The description is ${length} characters. Skills can use up to 1024.`,
    })
  }
  // The person's own limit counts only when it is set, not zero and below 1024. With a limit of
  // 200, a description of 300 characters gets this problem alone, and one of 1100 gets both.
  const ownLimit = input.maxDescription
  if (ownLimit && ownLimit < SKILL_DESCRIPTION_LIMIT && length > ownLimit) {
    problems.push({
      code: 'description-over-limit',
      field: 'description',
      message: `The description is ${length} characters, over your limit of ${ownLimit}.`,
    })
  }
  return problems
}

function descriptionWarnings(input: SkillBuildInput, description: string): SkillMessage[] {
  // A letter must follow the < or </ directly, so <b> and </b> match but "a < b" doesn't.
  const hasTag = /<\/?[A-Za-z][^<>]*>/.test(description)
  // A description that says nothing already has its problem from descriptionProblems, so it gets
  // no warning on top.
  if (!hasTag || saysNothing(input, description)) return []
  const message = 'Claude may refuse a description with a tag in it.'
  return [{ code: 'description-tag', field: 'description', message }]
}

/** In a finished Skill, variables that are still there have no value. */
function saysNothing({ mode }: SkillBuildInput, description: string): boolean {
  // A stored "{{topic}}" counts as words. In any other mode the token is taken out first, which
  // leaves nothing, so the description is empty.
  const words = mode === 'stored' ? description : description.replace(/\{\{[^{}]*\}\}/g, '')
  return words.trim() === ''
}

type SizeRule = [field: SkillMessageField, size: number, max: number, code: string, message: string]

/**
 * Puts the limits in one table and turns the broken rules into messages. A field that is absent
 * counts as empty and so breaks none.
 */
function fieldProblems(fields: SkillFields): SkillMessage[] {
  const compatibility = charCount(fields.compatibility ?? '')
  const license = charCount(fields.license ?? '')
  const tools = charCount(fields.allowedTools ?? '')
  const metadata = Object.entries(fields.metadata ?? {})

  // biome-ignore format: one rule a line
  const rules: SizeRule[] = [
    ['compatibility', compatibility, SKILL_COMPATIBILITY_MAX, 'compatibility-too-long', 'Compatibility can be up to 500 characters.'],
    ['license', license, SKILL_LICENSE_MAX, 'license-too-long', 'License is too long.'],
    ['allowedTools', tools, SKILL_ALLOWED_TOOLS_MAX, 'allowed-tools-too-long', 'Allowed tools is too long.'],
    ['metadata', metadata.length, SKILL_METADATA_MAX_ENTRIES, 'metadata-too-many', 'A Skill can have up to 20 metadata entries.'],
    ...metadata.flatMap(([name, value]): SizeRule[] => [
      ['metadata', charCount(name), SKILL_METADATA_KEY_MAX, 'metadata-key-too-long', `Metadata name ‘${name}’ is too long.`],
      ['metadata', charCount(value), SKILL_METADATA_VALUE_MAX, 'metadata-value-too-long', `Metadata value for ‘${name}’ is too long.`],
    ]),
  ]
  // A size equal to its maximum passes: 500 characters of compatibility are fine, 501 are not. The
  // messages keep the order of the table.
  return rules
    .filter(([, size, max]) => size > max)
    .map(([field, , , code, message]) => ({ code, field, message }))
}

/**
 * The front matter problem names no field, because its length comes from several of them together.
 */
function textProblems({ form }: SkillBuildInput, prepared: PreparedSkill): SkillMessage[] {
  const problems: SkillMessage[] = []
  if (charCount(prepared.frontMatter) > SKILL_FRONT_MATTER_MAX) {
    problems.push({ code: 'front-matter-too-long', message: 'The front matter is too long.' })
  }
  // Matches only at the very start, after an optional byte order mark, and only a line of exactly
  // three dashes with spaces or tabs behind them. "----" and a --- further down are left alone.
  if (form === 'static' && /^\ufeff?---[ \t]*(?:\r?\n|$)/.test(prepared.instructions)) {
    problems.push({
      code: 'instructions-front-matter',
      field: 'instructions',
      message:
        'The instructions start with their own front matter, the block between two --- lines. ' +
        'Move its values into the Front matter fields above.',
    })
  }
  return problems
}

/**
 * The notes come from the input and the unresolved names from the preparation; each one becomes
 * its own warning.
 */
function textWarnings(
  { notes = [] }: SkillBuildInput,
  { noInstructions, unresolved }: PreparedSkill,
  lines: number,
): SkillMessage[] {
  const warnings: SkillMessage[] = []
  if (noInstructions) {
    const message = 'This Skill has no instructions yet.'
    warnings.push({ code: 'instructions-empty', field: 'instructions', message })
  }
  for (const name of unresolved) {
    const message = `{{${name}}} has no value, so it was kept as written.`
    warnings.push({ code: 'variable-unresolved', message })
  }
  for (const message of notes) warnings.push({ code: 'block-note', message })
  // Exactly 500 lines get no note; 501 do.
  if (lines > SKILL_LINE_NOTE_AT) {
    warnings.push({
      code: 'too-many-lines',
      message:
        'SKILL.md is over 500 lines. Skills this long work, but shorter ones are followed more ' +
        'reliably. Consider moving detail into a file.',
    })
  }
  return warnings
}
