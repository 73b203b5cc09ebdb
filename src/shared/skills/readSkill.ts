import { AppError } from '../errors.ts'
import type { SkillFields } from '../items.ts'
import { type FrontMatter, readFrontMatter, UnreadableSkill } from './readFrontMatter.ts'
import type { SkillBuild, SkillMessage } from './skillBuild.ts'
import { fixSkillName } from './skillName.ts'
import { buildSkillMd } from './writeSkill.ts'

type ParsedSkillMd =
  ({ ok: true; instructions: string } & FrontMatter) | { ok: false; problem: SkillMessage }

/** A Skill read from SKILL.md, ready to store. */
export type SkillMdReading = {
  itemName: string
  fields: SkillFields
  description: string
  instructions: string
  /** What reading changed, and what is worth knowing: sentences for the person. */
  fixes: string[]
  warnings: string[]
}

export class SkillRuleError extends AppError {
  constructor(message: string) {
    super(400, message)
  }
}

export const DESCRIPTION_NEEDED =
  'A Skill needs a description: what it does and when to use it. ' +
  'Add a description line to the front matter.'
const NAME_NEEDS_LETTERS = "A Skill's name needs letters or numbers (a to z, 0 to 9)."

export function refuse(message: string): never {
  throw new SkillRuleError(message)
}

export function readSkillMd(skillMd: string): SkillMdReading {
  const parsed = parseSkillMd(skillMd)
  if (!parsed.ok) refuse(parsed.problem.message)
  const { description, fixes } = parsed
  if (description.trim() === '') refuse(DESCRIPTION_NEEDED)

  const instructions = instructionsAsSent(skillMd, parsed.instructions)
  const heading = firstHeading(instructions)
  const fields = { ...parsed.fields, name: settleName(parsed.fields.name, heading, fixes) }
  const itemName = heading ?? fields.name

  const { problems, warnings } = checkStored(itemName, fields, description, instructions)
  const refusal = refusalOf(problems)
  if (refusal) {
    const advice = refusal.code === 'description-too-long' ? ' Shorten it and save again.' : ''
    refuse(refusal.message + advice)
  }
  // What is left can be saved and mended later; only a download needs it mended.
  const notes = [...warnings, ...problems].map(({ message }) => message)
  return { itemName, fields, description, instructions, fixes, warnings: notes }
}

/** The name to store; what had to change is added to the fixes. */
function settleName(typed: string, heading: string | null, fixes: string[]): string {
  const name = typed.trim()
  if (name === '') {
    const fromHeading = heading && fixSkillName(heading)
    fixes.push(
      fromHeading
        ? `The front matter had no name, so ‘${fromHeading}’ was taken from the first heading.`
        : 'The front matter had no name, so ‘new-skill’ was used.',
    )
    return fromHeading || 'new-skill'
  }
  const fixed = fixSkillName(name) ?? refuse(NAME_NEEDS_LETTERS)
  if (fixed !== name) {
    fixes.push(
      `The name ‘${name}’ was changed to ‘${fixed}’: ` +
        "a Skill's name can use only lowercase letters, numbers and hyphens.",
    )
  }
  return fixed
}

function checkStored(
  itemName: string,
  fields: SkillFields,
  description: string,
  instructions: string,
): SkillBuild {
  return buildSkillMd({
    itemName,
    fields,
    description,
    instructions,
    form: 'static',
    mode: 'stored',
  })
}

/** The first problem that stops a save. */
function refusalOf(problems: readonly SkillMessage[]): SkillMessage | null {
  return problems.find(({ code }) => code !== 'instructions-front-matter') ?? null
}

const MARK = '---'

export function parseSkillMd(skillMd: string): ParsedSkillMd {
  const lines = skillMd
    .replace(/^\ufeff/, '')
    .replaceAll('\r\n', '\n')
    .split('\n')
  const end = lines.indexOf(MARK, 1)
  try {
    if (lines[0] !== MARK) {
      throw new UnreadableSkill(
        'front-matter-missing',
        'Add the front matter at the top: a --- line, name and description, and another --- line.',
      )
    }
    if (end < 0) {
      throw new UnreadableSkill(
        'front-matter-unclosed',
        'The front matter is not closed. Add a --- line after the last field.',
      )
    }
    const frontMatter = readFrontMatter(lines.slice(1, end).join('\n'))
    return { ok: true, ...frontMatter, instructions: joinInstructions(lines.slice(end + 1)) }
  } catch (error) {
    if (error instanceof UnreadableSkill) return { ok: false, problem: error.problem }
    throw error
  }
}

/** The instructions with the sender's own line ends, when that changes nothing else. */
function instructionsAsSent(skillMd: string, instructions: string): string {
  const lines = skillMd.replace(/^\ufeff/, '').split('\n')
  const isMark = (line: string) => line.replace(/\r$/, '') === MARK
  const [start, end] = lines.flatMap((line, index) => (isMark(line) ? index : []))
  if (start !== 0 || end === undefined) return instructions

  const sent = joinInstructions(lines.slice(end + 1))
  return sent.replaceAll('\r\n', '\n') === instructions ? sent : instructions
}

/** Leaves out the blank line below the front matter and the line break at the end. */
function joinInstructions(lines: string[]): string {
  const rest = lines.length > 1 && lines[0]?.trim() === '' ? lines.slice(1) : lines
  return rest.join('\n').replace(/\r?\n$/, '')
}

/** The text of the first heading of level one; a `#` line inside code is none. */
export function firstHeading(instructions: string): string | null {
  let openFence: string | undefined
  for (const line of instructions.split('\n')) {
    const fence = /^ {0,3}(```|~~~)/.exec(line)?.[1]
    if (fence) {
      if (!openFence) openFence = fence
      else if (openFence === fence) openFence = undefined
    } else if (!openFence) {
      const heading = headingText(line)
      if (heading) return heading
    }
  }
  return null
}

function headingText(line: string): string {
  const marked = /^ {0,3}#(?=[ \t])/.exec(line)
  if (!marked) return ''
  const text = line
    .slice(marked[0].length)
    .replace(/[ \t]+/g, ' ')
    .replace(/ #* ?\r?$/, '')
  return text.replace(/\s+/g, ' ').trim()
}
