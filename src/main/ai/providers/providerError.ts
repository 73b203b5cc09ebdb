/** Every failure of a request, with one sentence for the person. */
import { LOCAL_TOO_LONG_MESSAGE } from '../../../shared/ai/requests/fitAssistRequest.ts'
import { AppError } from '../../../shared/errors.ts'
import type { ReportedUsage } from '../../library/aiRuns.ts'
import { LOCAL_RUNTIME_MESSAGES, LocalRuntimeError } from '../localModel.ts'
import { failureSentence, isConnectionLost, tooLongFailure } from './failureSentence.ts'
import type { TooLong } from './tooLong.ts'

type ProviderErrorFacts = {
  reachedProvider?: boolean
  usage?: ReportedUsage | undefined
  tooLong?: TooLong
  isRefusal?: boolean
  noted?: string
}

export class AiProviderError extends AppError {
  /** False when it failed before anything was sent. */
  readonly reachedProvider: boolean
  /** What the provider counted before the failure. */
  readonly usage: ReportedUsage | undefined
  /** The model can't read the whole request. */
  readonly tooLong: TooLong | undefined
  /** What came of the answer says only that there will be none. */
  readonly isRefusal: boolean
  /** The message for the log of AI runs, which keeps nothing of texts and answers. */
  readonly noted: string

  constructor(
    status: 400 | 408 | 409 | 503,
    message: string,
    {
      reachedProvider = true,
      usage,
      tooLong,
      isRefusal = false,
      noted = message,
    }: ProviderErrorFacts = {},
  ) {
    super(status, message)
    this.reachedProvider = reachedProvider
    this.usage = usage
    this.tooLong = tooLong
    this.isRefusal = isRefusal
    this.noted = noted
  }
}

export type ProviderErrorContext = {
  label: string
  host: string
  key: string | null
  /** The request's own time limit ran out. */
  timedOut: boolean
  timeoutMs: number
  /** Nothing of a streamed answer had come. */
  isEmpty?: boolean
  /** Of the steps that had ended before. */
  usage?: ReportedUsage
  /** For the local model. */
  local?: { stoppedUnexpectedly: boolean }
}

export function toProviderError(error: unknown, context: ProviderErrorContext): AiProviderError {
  const { label, timedOut, timeoutMs, local, usage } = context
  if (timedOut) {
    const seconds = Math.round(timeoutMs / 1000)
    const message = `${label} didn't respond within ${seconds} seconds. Try again in a moment.`
    return new AiProviderError(408, message, { usage })
  }
  const tooLong = tooLongFailure(error)
  if (tooLong) {
    const message = local ? LOCAL_TOO_LONG_MESSAGE : cloudTooLongMessage(label)
    return new AiProviderError(400, message, { tooLong, usage })
  }
  const crashed = local && (local.stoppedUnexpectedly || isConnectionLost(error))
  return new AiProviderError(
    400,
    crashed ? LOCAL_RUNTIME_MESSAGES.crashed : failureSentence(error, context),
    { usage },
  )
}

const cloudTooLongMessage = (label: string) =>
  `This is too long for the chosen model of ${label}. Shorten it, or choose a model that can read more.`

/** A failure of the local model's server to start. */
export function localProviderError(error: unknown, reachedProvider: boolean): AiProviderError {
  if (!(error instanceof LocalRuntimeError)) {
    return new AiProviderError(503, LOCAL_RUNTIME_MESSAGES.startFailed, { reachedProvider })
  }
  const { kind, message } = error
  const needsPerson = ['notInstalled', 'modelDamaged', 'tooSmall'].includes(kind)
  const beforeStart = needsPerson || kind === 'runtimeMissing'
  return new AiProviderError(needsPerson ? 409 : 503, message, {
    reachedProvider: reachedProvider && !beforeStart,
  })
}
