import {
  AI_TIMEOUT_MS,
  acquireModel,
  callOptions,
  checkAnswer,
  isCutOff,
  loadClientLibrary,
  requestFailure,
  resolveRequest,
  toReportedUsage,
} from './modelCall.ts'
import { BrokenOffError } from './providers/failureSentence.ts'
import type { GenerateRequest, GenerateResult } from './requests.ts'

/**
 * Asks a model and waits for its whole answer. It fails with an `AiProviderError` or, when
 * the request's own signal ended it, with the reason of that.
 */
export async function generate(request: GenerateRequest): Promise<GenerateResult> {
  const { signal, timeoutMs = AI_TIMEOUT_MS } = request
  const resolved = resolveRequest(request)
  const acquired = await acquireModel(resolved, signal)
  const timeLimit = AbortSignal.timeout(timeoutMs)
  try {
    const { generateText } = await loadClientLibrary()
    const answer = await generateText({
      ...callOptions(request, acquired.model),
      abortSignal: AbortSignal.any([timeLimit, ...(signal ? [signal] : [])]),
    })
    const { text, finishReason } = answer
    if (finishReason === 'interrupted') throw new BrokenOffError()
    const usage = toReportedUsage(answer.totalUsage)
    const result = { text, usage, cutOff: isCutOff(finishReason) }
    checkAnswer(request, result, finishReason)
    return result
  } catch (error) {
    const timedOut = timeLimit.aborted
    if (!timedOut) signal?.throwIfAborted()
    throw requestFailure(error, request, resolved, { model: acquired, timedOut, timeoutMs })
  } finally {
    acquired.release()
  }
}
