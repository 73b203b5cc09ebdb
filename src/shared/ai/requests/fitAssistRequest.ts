/** Makes a request small enough for the local model, by leaving out what it can do without. */
import type { AiInstructionSet } from '../instructions/instructionSet.ts'
import { DEFAULT_LOCAL_CONTEXT_TOKENS, estimateTokens, localAnswerTokens } from '../limits.ts'
import { LOCAL_AI_PROVIDER } from '../providers.ts'
import {
  type AiAssistOptions,
  type AiAssistRequest,
  assembleAssistRequest,
  isBlockTarget,
} from './assistRequest.ts'

export const LOCAL_TOO_LONG_MESSAGE =
  'This is too long for the local model. Shorten it, or choose a cloud provider in Settings → AI.'

export type FittedAssistRequest = AiAssistRequest & {
  /** How many own examples it holds. */
  ownExamples: number
  dropped: ('ownExamples' | 'workedExample')[]
}

/** Null when the text is too long even so: that, and the person's rules, are never shortened. */
export function fitAssistRequest(
  set: AiInstructionSet,
  options: AiAssistOptions,
  contextTokens = DEFAULT_LOCAL_CONTEXT_TOKENS,
): FittedAssistRequest | null {
  const { ownExamples = [], target, text, provider } = options
  const examples = isBlockTarget(target) ? ownExamples.length : 0
  const whole = { ...assembleAssistRequest(set, options), ownExamples: examples, dropped: [] }
  if (provider !== LOCAL_AI_PROVIDER) return whole

  const room = contextTokens - localAnswerTokens(set, target, text)
  const fits = ({ system, user }: AiAssistRequest) =>
    estimateTokens(system) + estimateTokens(user) <= room
  if (fits(whole)) return whole

  const withoutOwn = { ...options, ownExamples: [] }
  const dropped: FittedAssistRequest['dropped'] = examples > 0 ? ['ownExamples'] : []
  if (examples > 0) {
    const request = assembleAssistRequest(set, withoutOwn)
    if (fits(request)) return { ...request, ownExamples: 0, dropped }
  }
  const request = assembleAssistRequest(set, { ...withoutOwn, withoutWorkedExample: true })
  return fits(request)
    ? { ...request, ownExamples: 0, dropped: [...dropped, 'workedExample'] }
    : null
}
