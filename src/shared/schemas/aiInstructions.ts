/*
 * Describes a set of AI instructions with its suggestions and number settings, and the file it is
 * exported to. The file has the same fields as the set, plus a `format` mark, so a field added to
 * the set is in the file too. Ranges and defaults come from the modules of the instructions, and a
 * default fills in only what is missing: a value out of range is refused, not adjusted.
 */
import { z } from 'zod'
import { AI_INSTRUCTION_IDS, AI_INSTRUCTION_TARGETS } from '../ai/instructions/ids.ts'
import { AI_INSTRUCTIONS_FILE_FORMAT } from '../ai/instructions/instructionSet.ts'
import {
  AI_INSTRUCTION_TEXT_LIMIT,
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
} from '../ai/instructions/ranges.ts'
import {
  AI_SUGGESTION_IDS,
  AI_SUGGESTION_INSTRUCTION_MAX,
  AI_SUGGESTION_LABEL_MAX,
} from '../ai/instructions/suggestions.ts'
import { AI_PROVIDER_IDS } from '../ai/providers.ts'

/**
 * Its length also limits the entries of a set: one for each id in each scope. With three providers
 * there would be four scopes, so four entries per id.
 */
const SCOPES = ['default', ...AI_PROVIDER_IDS] as const

const AiInstructionEntrySchema = z.strictObject({
  id: z.enum(AI_INSTRUCTION_IDS),
  target: z.enum(AI_INSTRUCTION_TARGETS),
  blockType: z.string().max(200).optional(),
  scope: z.enum(SCOPES),
  text: z.string().max(AI_INSTRUCTION_TEXT_LIMIT),
  defaultVersion: z.int().min(0),
  userModified: z.boolean(),
})

const AiSuggestionEntrySchema = z.strictObject({
  id: z.enum(AI_SUGGESTION_IDS),
  label: z.string().max(AI_SUGGESTION_LABEL_MAX),
  instruction: z
    .string()
    .max(AI_SUGGESTION_INSTRUCTION_MAX)
    .refine((text) => !text.includes('\n'), 'must be a single line'),
  defaultVersion: z.int().min(0),
  userModified: z.boolean(),
})

/**
 * The default in the set stands in for the whole object. Once `ownExamples` is given, all three
 * fields are required.
 */
const OwnExamplesSchema = z.strictObject({
  enabled: z.boolean(),
  count: z.int().min(OWN_EXAMPLES_COUNT_MIN).max(OWN_EXAMPLES_COUNT_MAX),
  maxChars: z.int().min(OWN_EXAMPLES_MAX_CHARS_MIN).max(OWN_EXAMPLES_MAX_CHARS_MAX),
})

/**
 * Only `localSummaryTokens` may be missing from limits that are given; without one of the other
 * three, they are refused.
 */
const ChatLimitsSchema = z.strictObject({
  localReplyTokens: chatLimit('localReplyTokens'),
  cloudReplyTokens: chatLimit('cloudReplyTokens'),
  cloudContextTokens: chatLimit('cloudContextTokens'),
  localSummaryTokens: chatLimit('localSummaryTokens').default(
    DEFAULT_CHAT_LIMITS.localSummaryTokens,
  ),
})

/** The optional fields came later: older sets and files go without them. */
export const AiInstructionSetSchema = z.strictObject({
  briefThreshold: z.int().min(BRIEF_THRESHOLD_MIN).max(BRIEF_THRESHOLD_MAX),
  entries: z.array(AiInstructionEntrySchema).max(AI_INSTRUCTION_IDS.length * SCOPES.length),
  suggestions: z
    .array(AiSuggestionEntrySchema)
    .max(AI_SUGGESTION_IDS.length)
    .default(() => []),
  ownExamples: OwnExamplesSchema.default({ ...DEFAULT_OWN_EXAMPLES }),
  localAnswerTokens: z
    .int()
    .min(LOCAL_ANSWER_TOKENS_MIN)
    .max(LOCAL_ANSWER_TOKENS_MAX)
    .default(DEFAULT_LOCAL_ANSWER_TOKENS),
  localTemperature: z
    .number()
    .min(LOCAL_TEMPERATURE_MIN)
    .max(LOCAL_TEMPERATURE_MAX)
    .default(DEFAULT_LOCAL_TEMPERATURE),
  chatLimits: ChatLimitsSchema.default({ ...DEFAULT_CHAT_LIMITS }),
})

/** A set as the person exports it. */
export const AiInstructionsFileSchema = z.strictObject({
  format: z.literal(AI_INSTRUCTIONS_FILE_FORMAT),
  ...AiInstructionSetSchema.shape,
})

/**
 * Has to stay a function declaration: `ChatLimitsSchema` calls it while the module loads, before
 * this line is reached, and a `const` would not be ready then. Both ends of the range are allowed.
 */
function chatLimit(name: keyof ChatLimits) {
  const { min, max } = CHAT_LIMIT_RANGES[name]
  return z.int().min(min).max(max)
}
