/** A chat can follow one skill: a built-in one, or a Skill or document of the library. */
import type { AiInstructionId } from '../ai/instructions/ids.ts'
import type { Prompt } from '../items.ts'
import type { ChatToolCategoryId } from './categoryIds.ts'

export type BuiltInChatSkill = {
  id: string
  name: string
  description: string
  /** The instruction that holds its text, which the person can change. */
  instructionId: AiInstructionId
  /** What it can't do without, even where the person switched it off. */
  tools?: readonly ChatToolCategoryId[]
}

export const ASK_BRINDLEWICK_SKILL_ID = 'builtin:askBrindlewick'

export const CHAT_BUILT_IN_SKILLS: readonly BuiltInChatSkill[] = [
  {
    id: ASK_BRINDLEWICK_SKILL_ID,
    name: 'Ask about Brindlewick',
    description: 'Ask how to do something in Brindlewick. The answers come from its user guides.',
    instructionId: 'chatSkill.askBrindlewick',
    tools: ['guides'],
  },
  {
    id: 'builtin:buildPrompt',
    name: 'Build a prompt',
    description: 'Write a prompt with the AI, block by block, and save it to your library.',
    instructionId: 'chatSkill.buildPrompt',
  },
]

export const CHAT_SKILL_TEXT_LIMIT = 20_000

export function builtInSkill(id: string | null): BuiltInChatSkill | null {
  return CHAT_BUILT_IN_SKILLS.find((skill) => skill.id === id) ?? null
}

export function skillToolCategories(skillId: string | null): Set<ChatToolCategoryId> {
  return new Set(builtInSkill(skillId)?.tools)
}

/** Which items of the library a chat can follow. */
export function isChatSkill({ kind }: Pick<Prompt, 'kind'>): boolean {
  return kind === 'skill' || kind === 'document'
}
