/** The numbers that stand beside the instructions. */

import type { AiInstructionSet } from '../../../../../shared/ai/instructions/instructionSet.ts'
import {
  BRIEF_THRESHOLD_MAX,
  BRIEF_THRESHOLD_MIN,
  CHAT_LIMIT_RANGES,
  type ChatLimits,
  DEFAULT_CHAT_LIMITS,
  DEFAULT_LOCAL_ANSWER_TOKENS,
  DEFAULT_LOCAL_TEMPERATURE,
  DEFAULT_OWN_EXAMPLES,
  LOCAL_ANSWER_TOKENS_MAX,
  LOCAL_ANSWER_TOKENS_MIN,
  LOCAL_TEMPERATURE_MAX,
  LOCAL_TEMPERATURE_MIN,
  OWN_EXAMPLES_COUNT_MAX,
  OWN_EXAMPLES_COUNT_MIN,
  OWN_EXAMPLES_MAX_CHARS_MAX,
  OWN_EXAMPLES_MAX_CHARS_MIN,
} from '../../../../../shared/ai/instructions/ranges.ts'
import { plainNumber } from '../../../../foundation/typedNumber.ts'

/**
 * One number field: its texts, its bounds, and the way to its place in a set. read and write have
 * to address the same member, as nothing in the types ties them together.
 */
export interface NumberSetting {
  id: string
  label: string
  help: string
  /**
   * Both ends are allowed: readNumber refuses only what lies below min or above max.
   */
  min: number
  max: number
  /** Up to two of them; otherwise the number is a whole one. */
  decimals?: true
  read: (set: AiInstructionSet) => number
  /**
   * Returns a new set and leaves the one it was given unchanged.
   */
  write: (set: AiInstructionSet, value: number) => AiInstructionSet
}

/**
 * Groups the digits as the reader's locale does, so 1500 reads "1,500" in US English. The
 * temperature's help does without it, which keeps a decimal point there in every locale.
 */
const builtIn = (value: number) => `Built in: ${value.toLocaleString()}.`

/**
 * Builds the setting for one member of chatLimits. The name picks the default, the range and the
 * place to read and write, so these cannot come from different limits.
 */
function chatLimit(name: keyof ChatLimits, id: string, label: string, help: string): NumberSetting {
  // The built-in value is added to the help here, so callers pass only their own sentences. The
  // spread range supplies the bounds that NumberSetting requires.
  return {
    id,
    label,
    help: `${help} ${builtIn(DEFAULT_CHAT_LIMITS[name])}`,
    ...CHAT_LIMIT_RANGES[name],
    read: (set) => set.chatLimits[name],
    // Copies the inner object as well. Writing only the one limit into chatLimits would drop the
    // others.
    write: (set, value) => ({ ...set, chatLimits: { ...set.chatLimits, [name]: value } }),
  }
}

/**
 * The temperature is the only entry here with decimals; the others accept whole numbers.
 */
export const LOCAL_NUMBERS: readonly NumberSetting[] = [
  {
    id: 'ai-instructions-local-answer-tokens',
    label: 'Longest answer from the local model, in tokens',
    help: `A block or an evaluation gets this much room. A static prompt or a Markdown document gets the length of its own text plus this much. A token is about three quarters of a word. ${builtIn(DEFAULT_LOCAL_ANSWER_TOKENS)}`,
    min: LOCAL_ANSWER_TOKENS_MIN,
    max: LOCAL_ANSWER_TOKENS_MAX,
    read: (set) => set.localAnswerTokens,
    write: (set, localAnswerTokens) => ({ ...set, localAnswerTokens }),
  },
  {
    id: 'ai-instructions-local-temperature',
    label: 'How much the local model varies its wording (0 = least)',
    help: `Lower keeps answers closer to your text and keeps variables and comments more reliably; higher gives more varied wording. Built in: ${DEFAULT_LOCAL_TEMPERATURE}.`,
    min: LOCAL_TEMPERATURE_MIN,
    max: LOCAL_TEMPERATURE_MAX,
    decimals: true,
    read: (set) => set.localTemperature,
    write: (set, localTemperature) => ({ ...set, localTemperature }),
  },
  chatLimit(
    'localReplyTokens',
    'ai-instructions-chat-local-reply-tokens',
    'Longest chat reply from the local model, in tokens',
    "Each chat reply gets this much room. The rest of the model's room holds the conversation: when it is full, the earliest messages are summarized.",
  ),
  chatLimit(
    'localSummaryTokens',
    'ai-instructions-chat-local-summary-tokens',
    'Longest chat summary from the local model, in tokens',
    'When a chat grows past what the model can read, it summarizes the earliest messages in at most this many tokens, and the summary is sent with each new message in their place.',
  ),
]

/**
 * The threshold sits directly on the set and is written out in full. The two chat limits lie one
 * level deeper, which is what chatLimit takes care of.
 */
export const SHARED_NUMBERS: readonly NumberSetting[] = [
  {
    id: 'ai-instructions-brief-threshold',
    label: 'Short-text length',
    help: 'Text shorter than this many characters, with no instruction typed, is treated as a brief to write from. Longer text is revised.',
    min: BRIEF_THRESHOLD_MIN,
    max: BRIEF_THRESHOLD_MAX,
    read: (set) => set.briefThreshold,
    write: (set, briefThreshold) => ({ ...set, briefThreshold }),
  },
  chatLimit(
    'cloudReplyTokens',
    'ai-instructions-chat-cloud-reply-tokens',
    'Longest chat reply from a cloud provider, in tokens',
    'Each chat reply from a provider you use with an API key or a server address gets this much room.',
  ),
  chatLimit(
    'cloudContextTokens',
    'ai-instructions-chat-cloud-context-tokens',
    'Most a chat sends to a cloud provider at once, in tokens',
    "The chat instructions, the conversation and the reply's room together. When a conversation grows past this, its oldest messages are left out.",
  ),
]

/**
 * Both numbers share ownExamples with its other members, such as the enabled flag, so each write
 * spreads that object before it replaces its own number.
 */
export const OWN_EXAMPLES_NUMBERS: readonly NumberSetting[] = [
  {
    id: 'ai-own-examples-count',
    label: 'How many of your blocks',
    help: `At most this many are sent. ${builtIn(DEFAULT_OWN_EXAMPLES.count)}`,
    min: OWN_EXAMPLES_COUNT_MIN,
    max: OWN_EXAMPLES_COUNT_MAX,
    read: (set) => set.ownExamples.count,
    write: (set, count) => ({ ...set, ownExamples: { ...set.ownExamples, count } }),
  },
  {
    id: 'ai-own-examples-max-chars',
    label: 'Longest example, in characters',
    help: `A longer block is cut to this length. ${builtIn(DEFAULT_OWN_EXAMPLES.maxChars)}`,
    min: OWN_EXAMPLES_MAX_CHARS_MIN,
    max: OWN_EXAMPLES_MAX_CHARS_MAX,
    read: (set) => set.ownExamples.maxChars,
    write: (set, maxChars) => ({ ...set, ownExamples: { ...set.ownExamples, maxChars } }),
  },
]

/**
 * The part of a setting needed to read a typed number and to explain what is accepted. A whole
 * NumberSetting fits it too.
 */
type Bounds = Pick<NumberSetting, 'min' | 'max' | 'decimals'>

/** Null unless it is a number that may be stored as it was typed. */
export function readNumber(text: string, { min, max, decimals }: Bounds): number | null {
  // Much of the world writes a comma before the decimals.
  const typed = decimals ? plainNumber(text).replace(/[,\u066b]/, '.') : plainNumber(text)
  // Digits only, so a sign, an exponent or an empty text gives null. With decimals, "0,25" has
  // become "0.25" by now and passes, while "0.255", ".5" and "1." do not. Without this test
  // Number('') would turn an empty text into 0.
  if (!(decimals ? /^\d+(\.\d{1,2})?$/ : /^\d+$/).test(typed)) return null
  const value = Number(typed)
  // A number out of range is refused, not moved to the nearest bound: with bounds of 0 and 1,
  // "1.5" gives null and not 1.
  return value >= min && value <= max ? value : null
}

/**
 * Puts the rules of readNumber into words, so the two have to change together. The bounds of a
 * decimal setting are printed without grouping or a local decimal sign, to match the point in the
 * example.
 */
export function rangeSentence({ min, max, decimals }: Bounds): string {
  return decimals
    ? `Enter a number from ${min} to ${max}, such as 0.2.`
    : `Enter a whole number from ${min} to ${max.toLocaleString()}.`
}
