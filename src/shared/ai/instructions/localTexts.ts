import {
  type AiInstructionId,
  GRADE_BLOCK_LIST_SLOT,
  GRADE_BLOCK_NAME_SLOT,
  GRADE_BLOCK_TYPE_SLOT,
} from './ids.ts'
import { LOCAL_BLOCK_TYPES, LOCAL_CUSTOM_BLOCK, LOCAL_OWN_EXAMPLES } from './texts/blocks.ts'
import {
  LOCAL_ASK_BRINDLEWICK_SKILL,
  LOCAL_BUILD_PROMPT_SKILL,
  LOCAL_CHAT,
  LOCAL_CHAT_GUIDES,
  LOCAL_CHAT_SUMMARY,
  LOCAL_CHAT_TOOLS,
} from './texts/chat.ts'
import { LOCAL_GRADE, LOCAL_PRIVACY } from './texts/evaluations.ts'
import { LOCAL_BASE, LOCAL_MARKDOWN_DOC, LOCAL_STATIC_PROMPT } from './texts/rewrites.ts'

/** The version of these texts. A changed text gets the next one as `since`. */
export const AI_INSTRUCTIONS_LOCAL_DEFAULT_VERSION = 10

/**
 * The texts for the model on this computer. It is small: it does best with short
 * rules and with an example to follow.
 */
export const LOCAL_TEXT: Readonly<Record<AiInstructionId, { since: number; text: string }>> = {
  base: { since: 1, text: LOCAL_BASE },
  'block.Role': { since: 1, text: LOCAL_BLOCK_TYPES.Role },
  'block.Task': { since: 1, text: LOCAL_BLOCK_TYPES.Task },
  'block.Context': { since: 1, text: LOCAL_BLOCK_TYPES.Context },
  'block.Format': { since: 1, text: LOCAL_BLOCK_TYPES.Format },
  'block.Constraints': { since: 1, text: LOCAL_BLOCK_TYPES.Constraints },
  'block.custom': { since: 1, text: LOCAL_CUSTOM_BLOCK },
  'block.ownExamples': { since: 1, text: LOCAL_OWN_EXAMPLES },
  staticPrompt: { since: 1, text: LOCAL_STATIC_PROMPT },
  markdownDoc: { since: 10, text: LOCAL_MARKDOWN_DOC },
  grade: { since: 3, text: LOCAL_GRADE },
  privacy: { since: 3, text: LOCAL_PRIVACY },
  chat: { since: 4, text: LOCAL_CHAT },
  chatSummary: { since: 5, text: LOCAL_CHAT_SUMMARY },
  chatTools: { since: 8, text: LOCAL_CHAT_TOOLS },
  chatGuides: { since: 7, text: LOCAL_CHAT_GUIDES },
  'chatSkill.buildPrompt': { since: 6, text: LOCAL_BUILD_PROMPT_SKILL },
  'chatSkill.askBrindlewick': { since: 7, text: LOCAL_ASK_BRINDLEWICK_SKILL },
  'userTurn.name': { since: 1, text: 'Name:' },
  'userTurn.brief': {
    since: 1,
    text: 'Rewrite this rough draft as the finished text, about as long as the example:',
  },
  'userTurn.briefFromName': {
    since: 1,
    text: 'Write the finished text from scratch, using only the name above for guidance. Make it about as long as the example.',
  },
  'userTurn.briefFromPurpose': {
    since: 1,
    text: 'Write the finished text from scratch, based only on the description in your instructions. Make it about as long as the example.',
  },
  'userTurn.revise': { since: 1, text: 'Current text:' },
  'userTurn.instruction': { since: 1, text: 'Instruction:' },
  'userTurn.keep': {
    since: 1,
    text: 'Your answer must contain each of these, exactly as written, braces included:',
  },
  'userTurn.gradeSingleBlock': { since: 3, text: `Grade this ${GRADE_BLOCK_TYPE_SLOT} block:` },
  'userTurn.gradeStaticPrompt': { since: 3, text: 'Grade this static prompt:' },
  'userTurn.grade': {
    since: 1,
    text: `Grade this prompt. Its blocks, in order: ${GRADE_BLOCK_LIST_SLOT}.`,
  },
  'userTurn.gradeBlock': {
    since: 1,
    text: `--- ${GRADE_BLOCK_TYPE_SLOT} block: ${GRADE_BLOCK_NAME_SLOT} ---`,
  },
  'userTurn.gradeDocument': { since: 3, text: 'Grade this Markdown document:' },
  'userTurn.privacy': { since: 3, text: 'Check this text:' },
  'userTurn.privacyDocument': { since: 3, text: 'Check this Markdown document:' },
  'userTurn.chatSummary': { since: 5, text: 'Summary of the earlier part of this chat:' },
  'userTurn.chatSkill': { since: 6, text: 'Follow these instructions in this chat:' },
}
