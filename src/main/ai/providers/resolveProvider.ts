/** From a provider and a model's name to a model that can be asked. */
import {
  AI_PROVIDERS,
  type AiProviderId,
  type AiSettings,
  LOCAL_AI_PROVIDER,
} from '../../../shared/ai/providers.ts'
import { localModel } from '../localModel.ts'
import { TimeoutHold } from '../timeouts.ts'
import { apiAddress, cloudModel, localServerModel, type ModelHandle } from './clients.ts'
import { getAiBaseUrl, getAiKey } from './keys.ts'
import { AiProviderError, localProviderError } from './providerError.ts'

export type ResolvedProvider = {
  /** Called when the request starts; for the local model it may take a while. */
  acquire(): Promise<AcquiredModel>
  /** Only to keep it out of messages. */
  key: string | null
  /** How messages name the place that is asked. */
  host: string
  local: boolean
}

export type AcquiredModel = {
  model: ModelHandle
  /** Holds time limits while the request waits for its turn. */
  queue: TimeoutHold
  /** The local model's server may stop again. */
  release(): void
  stoppedUnexpectedly(): boolean
}

/** Fails when the provider isn't set up; sends nothing. */
export function resolveProvider(provider: AiProviderId, model: string): ResolvedProvider {
  if (provider === LOCAL_AI_PROVIDER) return resolveLocalModel()
  const key = getAiKey(provider)
  const baseUrl = provider === 'openai-compatible' ? getAiBaseUrl() : apiAddress(provider)
  if (!baseUrl) throw notSetUp(provider, 'the server address')
  if (!key && AI_PROVIDERS[provider].requiresKey) throw notSetUp(provider, 'an API key')
  return {
    acquire: async () => ({
      model: await cloudModel(provider, model, baseUrl, key ?? ''),
      queue: new TimeoutHold(),
      release() {},
      stoppedUnexpectedly: () => false,
    }),
    key,
    host: URL.parse(baseUrl)?.host ?? baseUrl,
    local: false,
  }
}

/** The model for a request that names none. The installed one is the only local model. */
export function modelForProvider(provider: AiProviderId, models: AiSettings['models']): string {
  return provider === LOCAL_AI_PROVIDER ? (localModel().installed()?.name ?? '') : models[provider]
}

function resolveLocalModel(): ResolvedProvider {
  try {
    localModel().check()
  } catch (error) {
    throw localProviderError(error, false)
  }
  return { acquire: acquireLocalModel, key: null, host: 'this computer', local: true }
}

async function acquireLocalModel(): Promise<AcquiredModel> {
  try {
    const lease = await localModel().acquire()
    const queue = new TimeoutHold()
    return {
      model: await localServerModel(lease, queue),
      queue,
      release: () => lease.release(),
      stoppedUnexpectedly: () => lease.stoppedUnexpectedly(),
    }
  } catch (error) {
    throw localProviderError(error, true)
  }
}

function notSetUp(provider: AiProviderId, missing: string) {
  const { label } = AI_PROVIDERS[provider]
  const message = `Add ${missing} for ${label} in Settings → AI & connected apps first.`
  return new AiProviderError(409, message, { reachedProvider: false })
}
