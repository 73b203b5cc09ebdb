/**
 * Rewrites a text or judges a saved item. Each request becomes a run in the log of AI runs,
 * where the person's decision on a rewrite is added later.
 */
import type { AiAssistReply, AssistStreamEvent } from '../../shared/ai/assistEvents.ts'
import { LOCAL_AI_PROVIDER } from '../../shared/ai/providers.ts'
import { postProcessAssist } from '../../shared/ai/requests/cleanReply.ts'
import { isEvaluationTarget } from '../../shared/ai/targets.ts'
import type { AiAssistBody } from '../../shared/schemas/ai.ts'
import { finishAiRun, NO_COUNTS, recordAiRun, resolveTokenCounts } from '../library/aiRuns.ts'
import { generate } from './generate.ts'
import type { Listener } from './listener.ts'
import { localModel } from './localModel.ts'
import { logAiRequest } from './logAiRequest.ts'
import { type PreparedAssist, prepareAssist } from './prepareAssist.ts'
import { AiProviderError } from './providers/providerError.ts'
import type { AnswerEnd, StreamResult } from './requests.ts'
import { openGenerateStream } from './stream.ts'

/** Gives the whole answer; null when events have told how a streamed one ended. */
export async function runAssist(
  listener: Listener<AssistStreamEvent>,
  body: AiAssistBody,
): Promise<AiAssistReply | null> {
  // Both ways start from the same prepared request. If preparing it throws, no run has been
  // recorded here yet.
  const assist = prepareAssist(body)
  if (!listener.streamed) return answerWhole(listener, assist)
  await streamAnswer(listener, assist)
  return null
}

/**
 * Records the run only once the outcome is known, so a single call writes it with its final
 * duration. Errors are logged and then thrown on to the caller.
 */
async function answerWhole(
  { gone }: Listener<AssistStreamEvent>,
  assist: PreparedAssist,
): Promise<AiAssistReply> {
  const { request, logged } = assist
  const startedAt = performance.now()
  const elapsed = () => Math.round(performance.now() - startedAt)
  try {
    const { text, usage } = await generate({ ...request, signal: gone })
    // Taken before counting and recording, so that the duration covers the model's work alone.
    const durationMs = elapsed()
    const counts = resolveTokenCounts(usage, request, text)
    const run = recordAiRun({
      ...logged,
      ...counts,
      outcome: 'pending',
      errorMessage: null,
      durationMs,
    })
    logAiRequest({ ...logged, outcome: 'done', durationMs })
    return replyOf(assist, text, run.id)
  } catch (error) {
    const durationMs = elapsed()
    // Any other error leaves no failed run. It is logged only if the listener has gone, and then
    // as stopped.
    if (!(error instanceof AiProviderError)) {
      if (gone.aborted) logAiRequest({ ...logged, outcome: 'stopped', durationMs })
      throw error
    }
    const { status, noted, reachedProvider, usage } = error
    logAiRequest({ ...logged, outcome: 'failed', status, durationMs })
    // A request that never got to the provider is logged but gets no run. An error may still bring
    // its usage, as those of `checkAnswer` can, and then the tokens are counted though the answer
    // is of no use.
    if (reachedProvider) {
      const counts = usage ? resolveTokenCounts(usage, request, '') : NO_COUNTS
      recordAiRun({ ...logged, ...counts, outcome: 'failed', errorMessage: noted, durationMs })
    }
    throw error
  }
}

/**
 * Opens the run before the first word, since the `start` event needs its id, and completes it when
 * the answer ends. Once the stream has begun, a failure reaches the listener as an `error` event
 * and isn't thrown.
 */
async function streamAnswer(listener: Listener<AssistStreamEvent>, assist: PreparedAssist) {
  const { request, logged } = assist
  const { provider, model } = logged
  const startedAt = performance.now()
  // What can't be sent is refused here, before there is a run.
  const stream = openGenerateStream({ ...request, signal: listener.gone })
  // The empty counts and the duration of 0 hold only until `finishAiRun` replaces them, on success
  // and on failure alike.
  const run = recordAiRun({
    ...logged,
    ...NO_COUNTS,
    outcome: 'pending',
    errorMessage: null,
    durationMs: 0,
  })
  listener.send({ type: 'start', runId: run.id, provider, model })

  // Declared outside the `try` so that the `catch` can still count the text that came before a
  // failure.
  const heard: Heard = { text: '', firstAt: null }
  try {
    const { text, usage, stopped, end } = await handOn(stream.run(), listener, heard)
    const endedAt = performance.now()
    const durationMs = Math.round(endedAt - startedAt)
    finishAiRun(run.id, { ...resolveTokenCounts(usage, request, text), durationMs })
    logAiRequest({ ...logged, outcome: stopped ? 'stopped' : 'done', durationMs })
    // A stopped answer keeps its run and counts, but sends no `done` event and adds no timings to
    // the local model's.
    if (stopped) return
    // With a start at 1000, a first delta at 1300 and the end at 3000, this gives 300 ms of 2000.
    // If no delta came, it equals the total.
    const timeToFirstTokenMs = Math.round((heard.firstAt ?? endedAt) - startedAt)
    const timings = { timeToFirstTokenMs, totalMs: durationMs }
    const isRewrite = !isEvaluationTarget(logged.target)
    if (provider === LOCAL_AI_PROVIDER && isRewrite) localModel().recordRun(timings)
    const reply = replyOf(assist, text, run.id)
    listener.send({ type: 'done', ...reply, ...partOnly(end), ...timings })
  } catch (error) {
    const { status, message, usage, isRefusal, noted } = providerErrorFor(error)
    const durationMs = Math.round(performance.now() - startedAt)
    // Without usage, text that was heard still shows that the model wrote something, so the counts
    // are worked out from the request and that text. With neither, the run keeps `NO_COUNTS`.
    const isCounted = usage !== undefined || heard.text !== ''
    const counts = isCounted ? resolveTokenCounts(usage ?? {}, request, heard.text) : NO_COUNTS
    // The run keeps `noted` while the listener gets `message`: for a refused rewrite, `noted`
    // leaves out the model's quoted words.
    finishAiRun(run.id, { ...counts, durationMs, failed: true, errorMessage: noted })
    logAiRequest({ ...logged, outcome: 'failed', status, durationMs })
    listener.send({ type: 'error', status, message, ...(isRefusal && { isRefusal }) })
  }
}

/**
 * Adds to the `done` event what tells a part from a whole answer. An answer that broke off has
 * `cutOff` but no `cutOffBy`, and a refusal counts as complete.
 */
function partOnly(end: AnswerEnd) {
  const cutOff = true as const
  switch (end) {
    case 'outOfRoom':
      return { cutOffBy: 'room' as const, cutOff }
    case 'filtered':
      return { cutOffBy: 'filter' as const, cutOff }
    case 'brokenOff':
      return { cutOff }
    case 'whole':
    case 'refused':
      return {}
  }
}

/** What has come of an answer, also when it fails. */
type Heard = { text: string; firstAt: number | null }

/**
 * Calls `next()` by hand because `for await` would discard the generator's return value, which
 * holds the usage and the end. `heard` is filled in along the way, so it stays up to date if the
 * generator throws.
 */
async function handOn(
  answer: AsyncGenerator<string, StreamResult>,
  listener: Listener<AssistStreamEvent>,
  heard: Heard,
): Promise<StreamResult> {
  for (;;) {
    const { done, value } = await answer.next()
    if (done) return value
    heard.firstAt ??= performance.now()
    heard.text += value
    listener.send({ type: 'delta', text: value })
  }
}

function replyOf(
  { logged: { provider, model, target }, sourceText }: PreparedAssist,
  answer: string,
  runId: string,
): AiAssistReply {
  const { text, missingTokens } = postProcessAssist(sourceText, answer, {
    markdown: target === 'markdownDoc',
    advice: isEvaluationTarget(target),
  })
  return { text, provider, model, ...(missingTokens && { missingTokens }), runId }
}

/**
 * An unexpected error goes to the console in full, while the person reads only a general sentence.
 * The result has no usage, so `streamAnswer` counts by the text heard.
 */
function providerErrorFor(error: unknown): AiProviderError {
  if (error instanceof AiProviderError) return error
  console.error(error) // a fault of ours
  return new AiProviderError(400, "AI assist couldn't finish. Try again.")
}
