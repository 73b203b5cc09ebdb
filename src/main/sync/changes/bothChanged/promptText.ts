import { isSkillType } from '../../../../shared/text/categories.ts'
import { textOfKind } from '../../../library/prompts/textOfKind.ts'

type Prompt = Record<string, unknown>

/**
 * A text says what its writer meant also where somebody else has made a Skill of the prompt at the same time,
 * whose text is written otherwise. `text` and `type` are the prompts from which these two come.
 */
export function textInKind(id: string, { text, type }: { text: Prompt; type: Prompt }) {
  const [wasSkill, isSkill] = [text, type].map(({ prompt_type }) =>
    isSkillType(String(prompt_type)),
  )
  const { static_text: words, format } = text
  if (typeof words !== 'string' || format !== 'standard' || wasSkill === isSkill) return null
  const static_text = textOfKind(words, isSkill, id)
  return static_text === words ? null : { static_text }
}
