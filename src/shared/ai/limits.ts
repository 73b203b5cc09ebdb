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
  return Math.ceil(text.length / CHARS_PER_TOKEN)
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
  return set.localAnswerTokens + (givesTextBack ? estimateTokens(text) : 0)
}
