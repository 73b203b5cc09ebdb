import {
  AI_INSTRUCTION_BLOCK_TYPES,
  type AiInstructionBlockType,
  type AiInstructionId,
  type AiInstructionTarget,
  CHAT_SUMMARY_WORD_LIMIT_SLOT,
  GRADE_BLOCK_NAME_SLOT,
  GRADE_BLOCK_TYPE_SLOT,
  TYPE_NAME_SLOT,
} from './ids.ts'
import { BLOCK_GUIDANCE, CUSTOM_BLOCK, OWN_EXAMPLES } from './texts/blocks.ts'
import {
  ASK_BRINDLEWICK_SKILL,
  BUILD_PROMPT_SKILL,
  CHAT,
  CHAT_GUIDES,
  CHAT_SUMMARY,
  CHAT_TOOLS,
} from './texts/chat.ts'
import { GRADE, PRIVACY } from './texts/evaluations.ts'
import { BASE, MARKDOWN_DOC, STATIC_PROMPT } from './texts/rewrites.ts'
import { withExample } from './texts/workedExamples.ts'

/** The version of these texts and of the suggestions. A changed text gets the next one as `since`. */
export const AI_INSTRUCTIONS_DEFAULT_VERSION = 10

export type AiInstructionDefault = {
  id: AiInstructionId
  target: AiInstructionTarget
  blockType?: AiInstructionBlockType
  /** What the settings show; the same for every provider. */
  label: string
  description: string
  /** The version in which the text last changed. */
  since: number
  /** Shown only among the local model's instructions. */
  localOnly?: true
  text: string
}

/** The built-in instructions, with their texts for every model but the local one. */
export const AI_INSTRUCTION_DEFAULTS: readonly AiInstructionDefault[] = [
  {
    id: 'base',
    target: 'base',
    label: 'Shared rules',
    description:
      'Sent first on every request for a block or a prompt: what Brindlewick is, how to treat variables and comments, the formatting allowed, and what to send back.',
    since: 1,
    text: BASE,
  },
  ...AI_INSTRUCTION_BLOCK_TYPES.map(
    (blockType): AiInstructionDefault => ({
      id: `block.${blockType}`,
      target: 'block',
      blockType,
      label: `${blockType} block`,
      description: `Sent after the shared rules for a block of the ${blockType} type.`,
      since: 1,
      text: withExample(blockType, BLOCK_GUIDANCE[blockType]),
    }),
  ),
  {
    id: 'block.custom',
    target: 'block',
    label: 'Block of a type you added',
    description: `Sent after the shared rules for a block of any other type. ${TYPE_NAME_SLOT} is replaced with the block's type.`,
    since: 1,
    text: CUSTOM_BLOCK,
  },
  {
    id: 'block.ownExamples',
    target: 'block',
    label: 'Your own blocks as examples',
    description:
      'Sent after the block’s own entry when "Use my own blocks as examples" is on and you have other blocks of the same type. Each of your blocks follows, between example tags.',
    since: 2,
    text: OWN_EXAMPLES,
  },
  {
    id: 'staticPrompt',
    target: 'staticPrompt',
    label: 'Static prompt',
    description: 'Sent after the shared rules for a static prompt: one complete text.',
    since: 1,
    text: STATIC_PROMPT,
  },
  {
    id: 'markdownDoc',
    target: 'markdownDoc',
    label: 'Markdown document',
    description:
      'Sent on its own, without the shared rules, for a Markdown document: a file where headings, code and tables belong.',
    since: 10,
    text: MARKDOWN_DOC,
  },
  {
    id: 'grade',
    target: 'grade',
    label: 'Grade',
    description:
      'Sent on its own, without the shared rules, when you evaluate a block, a prompt or a Markdown document with Grade. The reply is advice to read, not text that replaces anything.',
    since: 4,
    text: GRADE,
  },
  {
    id: 'privacy',
    target: 'privacy',
    label: 'Privacy check',
    description:
      'Sent on its own, without the shared rules, when you evaluate a block, a prompt or a Markdown document with Privacy: a check for sensitive details before the text is pasted into a public AI. The reply is advice to read.',
    since: 4,
    text: PRIVACY,
  },
  {
    id: 'chat',
    target: 'chat',
    label: 'Chat',
    description:
      'Sent on its own, without the shared rules, at the start of every chat message, before the conversation so far.',
    since: 5,
    text: CHAT,
  },
  {
    id: 'chatSummary',
    target: 'chat',
    label: 'Chat summary',
    description: `Sent on its own when a chat with the local model grows past what the model can read: the earliest messages not yet summarized follow, and the reply is added to the chat's summary. When the summary grows past its length, the summary alone follows, to be shortened. ${CHAT_SUMMARY_WORD_LIMIT_SLOT} is replaced with the most words a summary may run to.`,
    since: 6,
    localOnly: true,
    text: CHAT_SUMMARY,
  },
  {
    id: 'chatTools',
    target: 'chat',
    label: 'Chat: library tools',
    description:
      'Sent after the chat instruction when the chat can work in your library (Settings → AI & connected apps decides what it may do). The tools themselves go with it.',
    since: 7,
    text: CHAT_TOOLS,
  },
  {
    id: 'chatGuides',
    target: 'chat',
    label: 'Chat: Brindlewick guides',
    description:
      "Sent after the chat instruction when the chat can search Brindlewick's user guides (every message to a cloud provider; for the local model, a question about using Brindlewick). The tool itself goes with it.",
    since: 8,
    text: CHAT_GUIDES,
  },
  {
    id: 'chatSkill.buildPrompt',
    target: 'chat',
    label: 'Skill: Build a prompt',
    description:
      'The built-in "Build a prompt" skill. Sent after the chat instruction in a chat that uses it.',
    since: 7,
    text: BUILD_PROMPT_SKILL,
  },
  {
    id: 'chatSkill.askBrindlewick',
    target: 'chat',
    label: 'Skill: Ask about Brindlewick',
    description:
      'The built-in "Ask about Brindlewick" skill, which Ask about Brindlewick on the Help screen starts a chat with. Sent after the chat instruction and the guides instruction in a chat that uses it; the chat can always search the guides.',
    since: 8,
    text: ASK_BRINDLEWICK_SKILL,
  },

  // The wording around the parts of a request.
  {
    id: 'userTurn.name',
    target: 'userTurn',
    label: 'Request: name line',
    description: 'Starts the request when the block or prompt has a name, followed by the name.',
    since: 1,
    text: 'Name:',
  },
  {
    id: 'userTurn.brief',
    target: 'userTurn',
    label: 'Request: write from a brief',
    description:
      'Used when the text is shorter than the short-text length and no instruction is typed. The text follows on the next line.',
    since: 1,
    text: 'Write the full text, expanding on this brief:',
  },
  {
    id: 'userTurn.briefFromName',
    target: 'userTurn',
    label: 'Request: write from the name',
    description: 'Used when there is no text and no instruction, but there is a name.',
    since: 1,
    text: 'Write the full text from scratch, using only the name above for guidance.',
  },
  {
    id: 'userTurn.briefFromPurpose',
    target: 'userTurn',
    label: 'Request: write from nothing',
    description: 'Used when there is no text, no name and no instruction.',
    since: 1,
    text: 'Write the full text from scratch, based only on the purpose described in your instructions.',
  },
  {
    id: 'userTurn.revise',
    target: 'userTurn',
    label: 'Request: revise the text',
    description:
      'Used for anything that is not a brief: longer text, or any text with an instruction. The text follows on the next line.',
    since: 1,
    text: 'Current text:',
  },
  {
    id: 'userTurn.instruction',
    target: 'userTurn',
    label: 'Request: instruction line',
    description: 'Ends the request when an instruction is typed, followed by the instruction.',
    since: 1,
    text: 'Instruction:',
  },
  {
    id: 'userTurn.keep',
    target: 'userTurn',
    label: 'Request: variables to keep',
    description:
      'Ends the request when the text has variables or comments, followed by each of them, so the model is reminded of them last. Left empty, no such line is sent.',
    since: 2,
    text: '',
  },
  {
    id: 'userTurn.gradeSingleBlock',
    target: 'userTurn',
    label: 'Request: grade a block',
    description: `Starts the request when you grade a block, after its name. ${GRADE_BLOCK_TYPE_SLOT} is replaced with the block's type. The block's text follows.`,
    since: 4,
    text: `Grade this ${GRADE_BLOCK_TYPE_SLOT} block:`,
  },
  {
    id: 'userTurn.gradeStaticPrompt',
    target: 'userTurn',
    label: 'Request: grade a static prompt',
    description:
      "Starts the request when you grade a static prompt, after its name. The prompt's text follows.",
    since: 4,
    text: 'Grade this static prompt:',
  },
  {
    id: 'userTurn.grade',
    target: 'userTurn',
    label: 'Request: grade a prompt made of blocks',
    description:
      'Starts the request when you grade a prompt made of blocks, after its name. The prompt follows, one section per block.',
    since: 4,
    text: 'Grade this prompt made of blocks:',
  },
  {
    id: 'userTurn.gradeBlock',
    target: 'userTurn',
    label: 'Request: label for each block',
    description: `Put above each block's text when you grade a prompt made of blocks. ${GRADE_BLOCK_TYPE_SLOT} is replaced with the block's type and ${GRADE_BLOCK_NAME_SLOT} with its name.`,
    since: 1,
    text: `--- ${GRADE_BLOCK_TYPE_SLOT} block: ${GRADE_BLOCK_NAME_SLOT} ---`,
  },
  {
    id: 'userTurn.gradeDocument',
    target: 'userTurn',
    label: 'Request: grade a Markdown document',
    description:
      "Starts the request when you grade a Markdown document, after its name. The document's text follows.",
    since: 4,
    text: 'Grade this Markdown document:',
  },
  {
    id: 'userTurn.privacy',
    target: 'userTurn',
    label: 'Request: privacy check',
    description:
      'Starts the request when you check a block or a prompt with Privacy. The text follows. No name is sent: only what a copy would hold is checked.',
    since: 4,
    text: 'Check this text for sensitive details:',
  },
  {
    id: 'userTurn.privacyDocument',
    target: 'userTurn',
    label: 'Request: privacy check of a Markdown document',
    description:
      "Starts the request when you check a Markdown document with Privacy. The document's text follows.",
    since: 4,
    text: 'Check this Markdown document for sensitive details:',
  },
  {
    id: 'userTurn.chatSummary',
    target: 'userTurn',
    label: 'Request: a chat summary',
    description:
      "Put before a chat's summary: after the chat instructions on each new message to the local model, and before the earlier summary when the next one is written. The summary follows on the next line.",
    since: 6,
    localOnly: true,
    text: 'Summary of the earlier part of this conversation:',
  },
  {
    id: 'userTurn.chatSkill',
    target: 'userTurn',
    label: 'Request: a chat skill',
    description:
      "Put before a chat's skill, after the chat instruction, in a chat that uses one. The skill follows on the next line.",
    since: 7,
    text: 'Follow these instructions in this chat:',
  },
]
