/** The skill that a chat follows, and whether one can be followed. */
import type { AiInstructionSet } from '../../shared/ai/instructions/instructionSet.ts'
import type { AiProviderId } from '../../shared/ai/providers.ts'
import { chatInstruction } from '../../shared/chat/requests/fitChatRequest.ts'
import { builtInSkill, CHAT_SKILL_TEXT_LIMIT, isChatSkill } from '../../shared/chat/skills.ts'
import { AppError } from '../../shared/errors.ts'
import { libraryOfItem } from '../library/libraryOfItem.ts'
import { getPrompt } from '../library/prompts/prompts.ts'
import { resolvePromptText } from '../library/prompts/resolve.ts'

type FoundSkill = {
  text: string
  /** Why it can't be used yet. */
  problem: string | null
}

/** Refuses what a chat can't follow. It is looked at when it is chosen, not at each reply. */
export function assertChatSkill(skillId: string | null) {
  if (skillId === null || builtInSkill(skillId)) return
  const skill = findChatSkill(skillId)
  if (!skill) {
    throw new AppError(
      400,
      'Only a Skill or a document can be a chat skill, and this one is not in your library.',
    )
  }
  if (skill.problem !== null) {
    throw new AppError(400, `This Skill can't be used yet: ${skill.problem}`)
  }
  if (skill.text.length > CHAT_SKILL_TEXT_LIMIT) {
    const limit = CHAT_SKILL_TEXT_LIMIT.toLocaleString('en-US')
    throw new AppError(400, `This skill is too long for a chat: keep it under ${limit} characters.`)
  }
}

/** Null without a skill, and for one that was deleted since. */
export function chatSkillText(
  set: AiInstructionSet,
  skillId: string | null,
  provider: AiProviderId,
): string | null {
  if (skillId === null) return null
  const builtIn = builtInSkill(skillId)
  if (builtIn) return chatInstruction(set, provider, builtIn.instructionId)
  return findChatSkill(skillId)?.text ?? null
}

function findChatSkill(id: string): FoundSkill | null {
  const libraryId = libraryOfItem('prompt', id)
  const prompt = libraryId && getPrompt(id, libraryId)
  if (!prompt || !isChatSkill(prompt)) return null
  if (prompt.kind === 'document') return { text: prompt.staticText ?? '', problem: null }
  // A chat asks for no values.
  const resolved = resolvePromptText(id, prompt.libraryId, { useDefaults: true })
  if (!resolved) return null
  return { text: resolved.text, problem: resolved.skill?.problems[0]?.message ?? null }
}
