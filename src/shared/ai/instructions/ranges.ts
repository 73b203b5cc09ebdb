import { isPlainObject } from '../../isPlainObject.ts'

export const AI_INSTRUCTION_TEXT_LIMIT = 20_000

export const BRIEF_THRESHOLD_MIN = 0
export const BRIEF_THRESHOLD_MAX = 5000
export const DEFAULT_BRIEF_THRESHOLD = 200

export const LOCAL_ANSWER_TOKENS_MIN = 64
export const LOCAL_ANSWER_TOKENS_MAX = 4000
export const DEFAULT_LOCAL_ANSWER_TOKENS = 400

export const LOCAL_TEMPERATURE_MIN = 0
export const LOCAL_TEMPERATURE_MAX = 1
export const DEFAULT_LOCAL_TEMPERATURE = 0.2

/** The person's own blocks, sent along as examples of how they write. */
export type OwnExamplesSettings = {
  enabled: boolean
  /** The most blocks in one request. */
  count: number
  /** The longest example, in characters. */
  maxChars: number
}

export const OWN_EXAMPLES_COUNT_MIN = 1
export const OWN_EXAMPLES_COUNT_MAX = 5
export const OWN_EXAMPLES_MAX_CHARS_MIN = 100
export const OWN_EXAMPLES_MAX_CHARS_MAX = 4000
export const DEFAULT_OWN_EXAMPLES: Readonly<OwnExamplesSettings> = {
  enabled: false,
  count: 3,
  maxChars: 500,
}

export type ChatLimits = {
  /** Room for one reply of the local model. */
  localReplyTokens: number
  /** Room for one reply of a cloud provider. */
  cloudReplyTokens: number
  /** Instructions, conversation and reply room together, for a cloud provider. */
  cloudContextTokens: number
  /** The longest summary of earlier messages, made for the local model. */
  localSummaryTokens: number
}

export const CHAT_LIMIT_RANGES: Readonly<Record<keyof ChatLimits, { min: number; max: number }>> = {
  localReplyTokens: { min: 64, max: 4000 },
  cloudReplyTokens: { min: 256, max: 16_000 },
  cloudContextTokens: { min: 20_000, max: 2_000_000 },
  localSummaryTokens: { min: 64, max: 2000 },
}

export const DEFAULT_CHAT_LIMITS: Readonly<ChatLimits> = {
  localReplyTokens: 1024,
  cloudReplyTokens: 16_000,
  cloudContextTokens: 64_000,
  localSummaryTokens: 512,
}

/**
 * Earlier defaults, which were stored with every set. A set that still holds one
 * was never changed by the person, so it takes today's default.
 */
const PREVIOUS_CLOUD_CHAT_LIMITS: Readonly<Partial<ChatLimits>> = {
  cloudReplyTokens: 4000,
  cloudContextTokens: 32_000,
}

// Outside its range a value says nothing about what the person wanted, so it
// becomes the default and not the nearer bound.

function clampInt(value: unknown, min: number, max: number, fallback: number): number {
  return isInt(value) && value >= min && value <= max ? value : fallback
}

export function clampThreshold(value: unknown): number {
  return clampInt(value, BRIEF_THRESHOLD_MIN, BRIEF_THRESHOLD_MAX, DEFAULT_BRIEF_THRESHOLD)
}

export function clampLocalAnswerTokens(value: unknown): number {
  return clampInt(
    value,
    LOCAL_ANSWER_TOKENS_MIN,
    LOCAL_ANSWER_TOKENS_MAX,
    DEFAULT_LOCAL_ANSWER_TOKENS,
  )
}

export function clampLocalTemperature(value: unknown): number {
  const inRange =
    typeof value === 'number' && value >= LOCAL_TEMPERATURE_MIN && value <= LOCAL_TEMPERATURE_MAX
  return inRange ? Math.round(value * 100) / 100 : DEFAULT_LOCAL_TEMPERATURE
}

export function normalizeOwnExamples(stored: unknown): OwnExamplesSettings {
  const { enabled, count, maxChars } = isPlainObject(stored) ? stored : {}
  const defaults = DEFAULT_OWN_EXAMPLES
  return {
    enabled: typeof enabled === 'boolean' ? enabled : defaults.enabled,
    count: clampInt(count, OWN_EXAMPLES_COUNT_MIN, OWN_EXAMPLES_COUNT_MAX, defaults.count),
    maxChars: clampInt(
      maxChars,
      OWN_EXAMPLES_MAX_CHARS_MIN,
      OWN_EXAMPLES_MAX_CHARS_MAX,
      defaults.maxChars,
    ),
  }
}

export function normalizeChatLimits(stored: unknown): ChatLimits {
  const limits = isPlainObject(stored) ? stored : {}
  const read = (name: keyof ChatLimits) => {
    const value = limits[name] === PREVIOUS_CLOUD_CHAT_LIMITS[name] ? undefined : limits[name]
    const { min, max } = CHAT_LIMIT_RANGES[name]
    return clampInt(value, min, max, DEFAULT_CHAT_LIMITS[name])
  }
  return {
    localReplyTokens: read('localReplyTokens'),
    cloudReplyTokens: read('cloudReplyTokens'),
    cloudContextTokens: read('cloudContextTokens'),
    localSummaryTokens: read('localSummaryTokens'),
  }
}

export function isInt(value: unknown): value is number {
  return Number.isInteger(value)
}
