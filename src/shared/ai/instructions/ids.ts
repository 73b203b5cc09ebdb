import { type AiProviderId, isAiProviderId } from '../providers.ts'

/** The block types that have an instruction of their own, `block.` and the type. */
export const AI_INSTRUCTION_BLOCK_TYPES = [
  'Role',
  'Task',
  'Context',
  'Format',
  'Constraints',
] as const

export type AiInstructionBlockType = (typeof AI_INSTRUCTION_BLOCK_TYPES)[number]

/** In the order in which the settings list them. */
export const AI_INSTRUCTION_IDS = [
  'base',
  'block.Role',
  'block.Task',
  'block.Context',
  'block.Format',
  'block.Constraints',
  'block.custom',
  'block.ownExamples',
  'staticPrompt',
  'markdownDoc',
  'grade',
  'privacy',
  'chat',
  'chatSummary',
  'chatTools',
  'chatGuides',
  'chatSkill.buildPrompt',
  'chatSkill.askBrindlewick',
  'userTurn.name',
  'userTurn.brief',
  'userTurn.briefFromName',
  'userTurn.briefFromPurpose',
  'userTurn.revise',
  'userTurn.instruction',
  'userTurn.keep',
  'userTurn.gradeSingleBlock',
  'userTurn.gradeStaticPrompt',
  'userTurn.grade',
  'userTurn.gradeBlock',
  'userTurn.gradeDocument',
  'userTurn.privacy',
  'userTurn.privacyDocument',
  'userTurn.chatSummary',
  'userTurn.chatSkill',
] as const

export type AiInstructionId = (typeof AI_INSTRUCTION_IDS)[number]

/** The groups in which the settings show the instructions. */
export const AI_INSTRUCTION_TARGETS = [
  'base',
  'block',
  'staticPrompt',
  'markdownDoc',
  'grade',
  'privacy',
  'chat',
  'userTurn',
] as const

export type AiInstructionTarget = (typeof AI_INSTRUCTION_TARGETS)[number]

/** Whom a text is for: one provider, or every provider without texts of its own. */
export type AiInstructionScope = 'default' | AiProviderId

// What stands in the texts where a request puts something in.
export const TYPE_NAME_SLOT = '[type name]'
export const GRADE_BLOCK_TYPE_SLOT = '[type]'
export const GRADE_BLOCK_NAME_SLOT = '[name]'
export const GRADE_BLOCK_LIST_SLOT = '[block list]'
export const CHAT_SUMMARY_WORD_LIMIT_SLOT = '[word limit]'

export function isInstructionId(value: unknown): value is AiInstructionId {
  return (AI_INSTRUCTION_IDS as readonly unknown[]).includes(value)
}

export function isScope(value: unknown): value is AiInstructionScope {
  return value === 'default' || isAiProviderId(value)
}
