import { cutText } from '../cutText.ts'
import { SKILL_NAME_MAX } from './limits.ts'
import type { SkillMessage } from './skillBuild.ts'

/** Some AI apps refuse a Skill whose name contains one of these. */
const RESERVED_NAME_WORDS = ['anthropic', 'claude']

function isValidSkillName(name: string): boolean {
  return name.length <= SKILL_NAME_MAX && /^[a-z0-9]+(?:-[a-z0-9]+)*$/.test(name)
}

/** Letters that are no others with a mark. */
const LATIN = new Map(
  Object.entries({ ß: 'ss', æ: 'ae', œ: 'oe', ø: 'o', ł: 'l', đ: 'd', ð: 'd', þ: 'th', ı: 'i' }),
)

/** A valid Skill name made from any text; null when it has no letter or digit to use. */
export function fixSkillName(text: string): string | null {
  const words = text
    // Long runs of marks would take minutes to put in order.
    .replace(/\p{M}/gu, '')
    .normalize('NFKD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .replace(/[ßæœøłđðþı]/g, (letter) => LATIN.get(letter) ?? '')
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-/, '')
  return cutText(words, SKILL_NAME_MAX).replace(/-$/, '') || null
}

type NameCheck = { problems: SkillMessage[]; warnings: SkillMessage[] }

export function checkSkillName(name: string, itemName = ''): NameCheck {
  if (name.trim() === '') {
    const suggestion = fixSkillName(itemName)
    const hint = suggestion ? ` Suggested: ‘${suggestion}’.` : ''
    return refusal('name-empty', `A Skill needs a name.${hint}`, suggestion)
  }
  if (name.includes('{{')) return refusal('name-variable', "The name can't use a variable.")

  const warnings = RESERVED_NAME_WORDS.filter((word) => name.toLowerCase().includes(word)).map(
    (word): SkillMessage => ({
      code: 'name-reserved-word',
      field: 'name',
      message: `Claude may refuse a Skill whose name contains ‘${word}’.`,
    }),
  )
  if (isValidSkillName(name)) return { problems: [], warnings }

  const suggestion = fixSkillName(name)
  const question = suggestion ? ` Use ‘${suggestion}’?` : ''
  const message =
    'The name can use only lowercase letters, numbers and hyphens, up to 64 characters, ' +
    `with no hyphen at the start or end and no double hyphens.${question}`
  return { ...refusal('name-invalid', message, suggestion), warnings }
}

function refusal(code: string, message: string, suggestion: string | null = null): NameCheck {
  const problem: SkillMessage = { code, field: 'name', message }
  if (suggestion) problem.suggestion = suggestion
  return { problems: [problem], warnings: [] }
}
