/*
 * Sends one request to a model, waits for the complete answer, and turns it into text, usage and
 * the way it ended. The request is resolved first, then a model is acquired, and only then does
 * the time limit begin. The limit and the caller's signal are joined into one, so either can end
 * the call. Whatever the outcome, the limit is paused and the model released at the end.
 */
import { afterThoughts } from '../../shared/ai/thoughts.ts'
import { answerEnd, checkAnswer } from './answerEnd.ts'
import {
  AI_TIMEOUT_MS,
  acquireModel,
  callOptions,
  loadClientLibrary,
  requestFailure,
  resolveRequest,
  toReportedUsage,
} from './modelCall.ts'
import { BrokenOffError } from './providers/failureSentence.ts'
import { askedIn, ThoughtFilter } from './providers/thoughts.ts'
import type { GenerateRequest, GenerateResult } from './requests.ts'
import { pausableTimeout } from './timeouts.ts'

/**
 * Asks a model and waits for its whole answer. It fails with an `AiProviderError` or, when
 * the request's own signal ended it, with the reason of that.
 */
export async function generate(request: GenerateRequest): Promise<GenerateResult> {
  const { signal, timeoutMs = AI_TIMEOUT_MS } = request
  const resolved = resolveRequest(request)
  // This stands before the `try`: when it fails there is nothing to release yet, and the error
  // goes out as it is.
  const acquired = await acquireModel(resolved, signal)
  const limit = pausableTimeout(timeoutMs)
  acquired.queue.attach(limit)
  try {
    const { generateText } = await loadClientLibrary()
    const answer = await generateText({
      ...callOptions(request, acquired.model),
      abortSignal: AbortSignal.any([limit.signal, ...(signal ? [signal] : [])]),
    })
    const { finishReason, rawFinishReason } = answer
    const thoughts = new ThoughtFilter(request)
    const text = afterThoughts(thoughts.add(answer.text) + thoughts.end(), askedIn(request))
    // Thrown inside the `try`, so that it takes the same way through `requestFailure` as an error
    // of the library.
    if (finishReason === 'interrupted') throw new BrokenOffError()
    const usage = toReportedUsage(answer.totalUsage)
    const end = answerEnd(request.provider, finishReason, rawFinishReason)
    const result = { text, usage, end, cutOff: end !== 'whole' }
    checkAnswer(request, result)
    return result
  } catch (error) {
    // Read before the signal is looked at: when both have fired, the request is told as timed out.
    // Otherwise an aborted signal throws its own reason here, and the `finally` still runs.
    const timedOut = limit.signal.aborted
    if (!timedOut) signal?.throwIfAborted()
    throw requestFailure(error, request, resolved, { model: acquired, timedOut, timeoutMs })
  } finally {
    limit.pause()
    acquired.release()
  }
}
