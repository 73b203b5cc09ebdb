import type { AiInstructionSet } from './instructions/instructionSet.ts'
import { type AiAssistTarget, type EvaluatedKind, isEvaluationTarget } from './targets.ts'

export const AI_ASSIST_TEXT_LIMIT = 20_000
export const AI_ASSIST_MARKDOWN_DOC_TEXT_LIMIT = 100_000
/** Of a longer name, only the beginning is sent. */
export const AI_ASSIST_NAME_LIMIT = 200
export const AI_ASSIST_INSTRUCTION_LIMIT = 300

/** What the local model can read and write in one request, when the installed one names no size. */
export const DEFAULT_LOCAL_CONTEXT_TOKENS = 8192

const CHARS_PER_TOKEN = 4
/**
 * What a character costs, by where its writing begins in Unicode, in fourths of a token. Models
 * know whole words in Latin letters, but only pieces of others, down to single characters.
 */
const COSTS: readonly (readonly [from: number, fourths: number])[] = [
  [0x2e80, 4], // Chinese, Japanese, Korean; halves of emoji
  [0x2000, 1], // dashes, quotes, arrows
  [0x1f00, 2], // Greek with its accents
  [0x1e00, 1], // Vietnamese
  [0x0900, 4], // the scripts of India, Thai, Georgian, Amharic
  [0x0370, 2], // Greek, Cyrillic, Hebrew, Arabic
]
const JSON_CHARS_PER_TOKEN = 2.7

/** What a cloud provider adds to a request that offers tools, apart from the tools themselves. */
export const TOOL_USE_OVERHEAD_TOKENS = 350

/** The longest text of a request, in characters. An evaluation also says what it evaluates. */
export function aiAssistTextLimit(target: AiAssistTarget, evaluated?: EvaluatedKind): number {
  const kind = isEvaluationTarget(target) ? evaluated : target
  return kind === 'markdownDoc' ? AI_ASSIST_MARKDOWN_DOC_TEXT_LIMIT : AI_ASSIST_TEXT_LIMIT
}

/** A tokenizer would be exact for one model only, and too slow to run while a person types. */
export function estimateTokens(text: string): number {
  let fourths = text.length
  for (let index = 0; index < text.length; index++) {
    const code = text.charCodeAt(index)
    if (code < 0x0370) continue
    for (const [from, cost] of COSTS) {
      if (code < from) continue
      fourths += cost - 1
      break
    }
  }
  return Math.ceil(fourths / CHARS_PER_TOKEN)
}

/** What a text takes beyond one in Latin letters, for which the room of answers is made. */
export function tokensBeyondLatin(text: string): number {
  return estimateTokens(text) - Math.ceil(text.length / CHARS_PER_TOKEN)
}

export function estimateJsonTokens(json: string): number {
  return Math.ceil(json.length / JSON_CHARS_PER_TOKEN)
}

/** Room for the local model's answer, which must be able to give a whole text back. */
export function localAnswerTokens(
  set: AiInstructionSet,
  target: AiAssistTarget,
  text: string,
): number {
  const givesTextBack = target === 'staticPrompt' || target === 'markdownDoc'
  if (givesTextBack) return set.localAnswerTokens + estimateTokens(text)
  return set.localAnswerTokens + (isEvaluationTarget(target) ? 0 : tokensBeyondLatin(text))
}
