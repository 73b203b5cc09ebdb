/** What whole and streamed requests have in common, from the check of the model to its failure. */
import type { LanguageModelUsage } from 'ai'
import { AI_PROVIDERS, LOCAL_AI_PROVIDER } from '../../shared/ai/providers.ts'
import type { ReportedUsage } from '../library/aiRuns.ts'
import {
  AiProviderError,
  type ProviderErrorContext,
  toProviderError,
} from './providers/providerError.ts'
import {
  type AcquiredModel,
  type ResolvedProvider,
  resolveProvider,
} from './providers/resolveProvider.ts'
import { thinkingOptions } from './providers/thinking.ts'
import type { GenerateRequest } from './requests.ts'

/** The time limit of a request that names none. */
export const AI_TIMEOUT_MS = 60_000

/** Fails at once when the provider isn't set up or no model is named. */
export function resolveRequest({ provider, model }: GenerateRequest): ResolvedProvider {
  const name = model.trim()
  if (name === '' && provider !== LOCAL_AI_PROVIDER) {
    const { label } = AI_PROVIDERS[provider]
    const message = `Enter a model name for ${label} in Settings → AI & connected apps.`
    throw new AiProviderError(400, message, { reachedProvider: false })
  }
  return resolveProvider(provider, name)
}

/** The local model's server may take minutes to start; who stops the request doesn't wait for it. */
export async function acquireModel(
  resolved: ResolvedProvider,
  signal: AbortSignal | undefined,
): Promise<AcquiredModel> {
  signal?.throwIfAborted()
  const acquiring = resolved.acquire()
  if (!signal) return acquiring
  const stopped = Promise.withResolvers<never>()
  const stop = () => {
    stopped.reject(signal.reason)
    acquiring.then(
      (model) => model.release(),
      () => {}, // nobody waits for it any more
    )
  }
  signal.addEventListener('abort', stop)
  try {
    return await Promise.race([acquiring, stopped.promise])
  } finally {
    signal.removeEventListener('abort', stop)
  }
}

/** The client library, which takes a fifth of a second to load. */
export async function loadClientLibrary() {
  // Its warnings would go through the console into the activity log.
  Object.assign(globalThis, { AI_SDK_LOG_WARNINGS: false })
  return import('ai')
}

/** The members of a request that the library gets, whole or streamed. */
export function callOptions(request: GenerateRequest, model: AcquiredModel['model']) {
  const { system, temperature, provider, model: name } = request
  const prompt =
    'user' in request
      ? { prompt: request.user }
      : {
          // Gemini refuses a turn without anything in it.
          messages: request.messages
            .filter(({ content }) => content.trim() !== '')
            .map(({ role, content }) => ({ role, content })),
        }
  return {
    model,
    instructions: system,
    ...prompt,
    ...thinkingOptions(provider, name, request),
    ...(temperature !== undefined && { temperature }),
    maxRetries: 1,
    providerOptions: {
      // Else OpenAI would have to keep every answer for the steps that follow it.
      openai: { store: false },
      // A conversation comes again with each message.
      ...('messages' in request && { anthropic: { cacheControl: { type: 'ephemeral' as const } } }),
    },
  }
}

type FailedCall = { model: AcquiredModel } & Pick<
  ProviderErrorContext,
  'timedOut' | 'timeoutMs' | 'isEmpty' | 'usage'
>

/** What became of a request, for the sentence that tells it. */
export function requestFailure(
  error: unknown,
  request: GenerateRequest,
  resolved: ResolvedProvider,
  { model, ...failure }: FailedCall,
): AiProviderError {
  if (error instanceof AiProviderError) return error
  return toProviderError(error, {
    label: AI_PROVIDERS[request.provider].label,
    host: resolved.host,
    key: resolved.key,
    ...failure,
    ...(resolved.local && { local: { stoppedUnexpectedly: model.stoppedUnexpectedly() } }),
  })
}

export function toReportedUsage(usage: LanguageModelUsage): ReportedUsage {
  const { inputTokens, outputTokens, inputTokenDetails, outputTokenDetails } = usage
  const { cacheReadTokens, cacheWriteTokens } = inputTokenDetails
  return {
    inputTokens,
    outputTokens,
    reasoningTokens: outputTokenDetails.reasoningTokens,
    ...(cacheReadTokens !== undefined && { cachedInputTokens: cacheReadTokens }),
    ...(cacheWriteTokens !== undefined && { cacheWriteTokens }),
  }
}
