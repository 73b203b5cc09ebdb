/** How each provider is reached. The client library is loaded at the first request. */
import type { LanguageModel } from 'ai'
import { isPackaged } from '../../../platform/packaged.ts'
import type { AiProviderId } from '../../../shared/ai/providers.ts'
import { loopbackFetch } from '../../http.ts'
import type { LocalRuntimeLease } from '../localModel.ts'
import { inTurn } from '../localQueue.ts'
import type { TimeoutHold } from '../timeouts.ts'
import { providerFetch } from './providerFetch.ts'

type CloudProvider = Exclude<AiProviderId, 'local'>
export type ModelHandle = Exclude<LanguageModel, string>

/** The library must never look for an address in the environment: it would send the key there. */
const API_ADDRESSES: Record<Exclude<CloudProvider, 'openai-compatible'>, string> = {
  openai: 'https://api.openai.com/v1',
  anthropic: 'https://api.anthropic.com/v1',
  google: 'https://generativelanguage.googleapis.com/v1beta',
  xai: 'https://api.x.ai/v1',
}

export function apiAddress(provider: keyof typeof API_ADDRESSES): string {
  const testAddress = isPackaged() ? undefined : process.env[apiAddressEnv(provider)]
  return testAddress || API_ADDRESSES[provider]
}

/** The variable by which tests send requests to a server of their own. */
export function apiAddressEnv(provider: AiProviderId): string {
  return `BRINDLEWICK_TEST_${provider.toUpperCase()}_API`
}

export async function cloudModel(
  provider: CloudProvider,
  model: string,
  baseURL: string,
  apiKey: string,
): Promise<ModelHandle> {
  const settings = { baseURL, apiKey, fetch: providerFetch }
  switch (provider) {
    case 'openai':
      return (await import('@ai-sdk/openai')).createOpenAI(settings)(model)
    case 'anthropic':
      return (await import('@ai-sdk/anthropic')).createAnthropic(settings)(model)
    case 'google':
      return (await import('@ai-sdk/google')).createGoogle(settings)(model)
    case 'xai':
      return openAiStyleModel(provider, model, { ...settings, convertUsage: withReasoning })
    case 'openai-compatible':
      return openAiStyleModel(provider, model, settings)
  }
}

/** `queue` holds the time limits of its requests while they wait for others. */
export function localServerModel({ baseUrl, token, model }: LocalRuntimeLease, queue: TimeoutHold) {
  const fetch = inTurn(loopbackFetch, queue)
  return openAiStyleModel('local', model, { baseURL: baseUrl, apiKey: token, fetch })
}

type OpenAiStyleSettings = Omit<
  Parameters<typeof import('@ai-sdk/openai-compatible').createOpenAICompatible>[0],
  'name'
>

async function openAiStyleModel(
  name: AiProviderId,
  model: string,
  settings: OpenAiStyleSettings,
): Promise<ModelHandle> {
  const { createOpenAICompatible } = await import('@ai-sdk/openai-compatible')
  return createOpenAICompatible({ name, includeUsage: true, ...settings })(model)
}

/** xAI counts what a model thinks in the total alone. */
const withReasoning: OpenAiStyleSettings['convertUsage'] = (usage) => {
  const { prompt_tokens, completion_tokens, total_tokens } = usage ?? {}
  const input = prompt_tokens ?? undefined
  const output = total_tokens && input ? total_tokens - input : (completion_tokens ?? undefined)
  const cacheRead = usage?.prompt_tokens_details?.cached_tokens ?? undefined
  const reasoning = usage?.completion_tokens_details?.reasoning_tokens ?? undefined
  return {
    inputTokens: { total: input, noCache: undefined, cacheRead, cacheWrite: undefined },
    outputTokens: { total: output, text: undefined, reasoning },
  }
}
