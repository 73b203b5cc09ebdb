/** Answers that are handed on while the model writes them, with the tools that it may call. */
import type { FinishReason } from 'ai'
import { type Asked, afterThoughts } from '../../shared/ai/thoughts.ts'
import { withClosedFence } from '../../shared/markdown/withClosedFence.ts'
import type { ReportedUsage } from '../library/aiRuns.ts'
import { answerEnd, checkAnswer, endingNote } from './answerEnd.ts'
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
import type { AcquiredModel, ResolvedProvider } from './providers/resolveProvider.ts'
import { askedIn, ThoughtFilter } from './providers/thoughts.ts'
import type { StreamRequest, StreamResult } from './requests.ts'
import { pausableTimeout } from './timeouts.ts'
import { ToolCalls, toToolSet } from './toolSet.ts'

/** How long a model may pause within an answer. Its first word may take the whole limit. */
const NEXT_WORD_MS = AI_TIMEOUT_MS

type GenerateStream = {
  /** One request. Its pieces are never empty; together they are the text of the result. */
  run(): AsyncGenerator<string, StreamResult>
}

/** Fails at once when the provider isn't set up; nothing is sent before `run`. */
export function openGenerateStream(request: StreamRequest): GenerateStream {
  const resolved = resolveRequest(request)
  return { run: () => run(request, resolved) }
}

async function* run(
  request: StreamRequest,
  resolved: ResolvedProvider,
): AsyncGenerator<string, StreamResult> {
  let model: AcquiredModel
  try {
    model = await acquireModel(resolved, request.signal)
  } catch (error) {
    if (request.signal?.aborted)
      return { text: '', usage: {}, end: 'whole', cutOff: false, stopped: true }
    throw error
  }
  try {
    return yield* askModel(request, resolved, model)
  } finally {
    model.release()
  }
}

async function* askModel(
  request: StreamRequest,
  resolved: ResolvedProvider,
  model: AcquiredModel,
): AsyncGenerator<string, StreamResult> {
  const { signal: stop, timeoutHold: hold, timeoutMs = AI_TIMEOUT_MS } = request
  const hasTools = (request.tools ?? []).length > 0
  // A slow model may write for as long as its words keep coming.
  let limitMs = timeoutMs
  const limit = pausableTimeout(limitMs)
  const wait = (ms: number) => {
    limitMs = ms
    limit.restart(ms)
  }
  hold?.attach(limit)
  model.queue.attach(limit)
  // Who stops reading ends the request too.
  const left = new AbortController()
  const signals = [limit.signal, left.signal, ...(stop ? [stop] : [])]
  const calls = new ToolCalls()
  const answer = new Answer()
  let thoughts = new ThoughtFilter(request)

  const isStopped = () => stop?.aborted === true && !limit.signal.aborted
  const result = (stopped: boolean) => {
    const { usage, finishReason, rawFinishReason } = answer
    const text = answer.withoutThoughts(askedIn(request))
    const end = stopped ? 'whole' : answerEnd(request.provider, finishReason, rawFinishReason)
    return { text, usage, end, cutOff: end !== 'whole', stopped }
  }
  try {
    const stream = await openParts(request, model, calls, AbortSignal.any(signals))
    for await (const part of stream) {
      if (part.type === 'error') throw part.error
      if (isWord(part)) wait(Math.min(timeoutMs, NEXT_WORD_MS))
      if (part.type === 'text-delta') {
        const piece = answer.add(thoughts.add(part.text))
        if (piece !== '') yield piece
      } else if (part.type === 'start-step') {
        answer.endsWithCalls = false
        answer.isCallCut = false
        thoughts = new ThoughtFilter(request)
      } else if (part.type === 'tool-call') {
        answer.hasCalls = true
        answer.endsWithCalls = true
        answer.isCallCut = part.invalid === true
        // After its tools, the model has more to read.
        wait(timeoutMs)
      } else if (part.type === 'finish-step') {
        const rest = answer.add(thoughts.end())
        if (rest !== '') yield rest
        answer.isNewStep = true
        answer.countStep(part.usage.inputTokens)
      } else if (part.type === 'finish') {
        answer.usage = toReportedUsage(part.totalUsage)
        answer.finishReason = part.finishReason
        answer.rawFinishReason = part.rawFinishReason
      }
    }
    if (isStopped()) return result(true)
    if (answer.finishReason === 'interrupted') throw new BrokenOffError()
    const whole = result(false)
    checkAnswer({ ...request, allowEmpty: request.allowEmpty || answer.hasCalls }, whole)
    const { endsWithCalls, isCallCut } = answer
    const isReply = hasTools || 'messages' in request
    const note =
      isReply && endingNote(request.provider, whole.end, { hasTools, endsWithCalls, isCallCut })
    if (note) yield answer.end(note)
    return result(false)
  } catch (error) {
    if (isStopped()) return result(true)
    const timedOut = limit.signal.aborted
    const isEmpty = answer.text === '' && !answer.hasCalls
    throw requestFailure(error, request, resolved, {
      model,
      timedOut,
      timeoutMs: limitMs,
      isEmpty,
      ...(answer.usage.inputTokens && { usage: answer.usage }),
    })
  } finally {
    left.abort()
    hold?.detach(limit)
    limit.pause()
    await calls.ended()
  }
}

async function openParts(
  request: StreamRequest,
  { model }: AcquiredModel,
  calls: ToolCalls,
  abortSignal: AbortSignal,
) {
  const { streamText, isStepCount, jsonSchema } = await loadClientLibrary()
  const { tools = [], maxSteps = 1, activeTools } = request
  const onError = () => {} // the parts tell of errors too
  const options = { ...callOptions(request, model), abortSignal, onError }
  if (tools.length === 0) return streamText(options).stream
  return streamText({
    ...options,
    tools: toToolSet(request, calls, { jsonSchema }),
    // A call that ran out of room would do so again, and be paid for each time.
    stopWhen: [
      isStepCount(maxSteps),
      ({ steps }) => {
        const last = steps.at(-1)
        return last?.finishReason === 'length' && last.toolCalls.some(({ invalid }) => invalid)
      },
    ],
    prepareStep() {
      const names = activeTools?.()
      return { activeTools: names, toolOrder: names }
    },
  }).stream
}

/** Thinking counts, and so does writing down what a tool gets. */
function isWord(part: { type: string; text?: string; delta?: string }): boolean {
  const isPiece = ['text-delta', 'reasoning-delta', 'tool-input-delta'].includes(part.type)
  return isPiece && (part.text ?? part.delta ?? '') !== ''
}

const BETWEEN_STEPS = '\n\n'

/** What has come of an answer so far. */
class Answer {
  text = ''
  usage: ReportedUsage = {}
  /** It stays "interrupted" when the stream ends without an end. */
  finishReason: FinishReason = 'interrupted'
  /** In the provider's own word. */
  rawFinishReason: string | undefined
  hasCalls = false
  /** Nobody has answered what the tools of the last step found. */
  endsWithCalls = false
  /** Where it ran out of room: before its last call was written. */
  isCallCut = false
  isNewStep = false
  /** Where the words of each step begin. */
  readonly #steps = [0]

  /** For an answer that doesn't get to its end, where all of it would be told. */
  countStep(inputTokens: number | undefined) {
    if (!inputTokens) return
    this.usage = { inputTokens: (this.usage.inputTokens ?? 0) + inputTokens }
  }

  /** Gives the piece as it is handed on: each step begins a paragraph. */
  add(given: string): string {
    let piece = given
    if (this.isNewStep && this.text.trim() !== '') {
      piece = given.trimStart()
      if (piece === '') return '' // the words of the step are still to come
      this.#steps.push(this.text.length + BETWEEN_STEPS.length)
      piece = BETWEEN_STEPS + piece
    }
    if (piece !== '') this.isNewStep = false
    this.text += piece
    return piece
  }

  /** Each step may have begun with some. */
  withoutThoughts(asked: Asked): string {
    return this.#steps
      .map((start, index) => {
        const next = this.#steps[index + 1]
        const end = next === undefined ? this.text.length : next - BETWEEN_STEPS.length
        return afterThoughts(this.text.slice(start, end), asked)
      })
      .filter((words) => words !== '')
      .join(BETWEEN_STEPS)
  }

  /** A paragraph of its own, also after code that breaks off. */
  end(note: string): string {
    const fenceEnd = withClosedFence(this.text).slice(this.text.trimEnd().length).trimEnd()
    this.isNewStep = false
    const piece = this.text.trim() === '' ? note : `${fenceEnd}\n\n${note}`
    return this.add(piece)
  }
}
