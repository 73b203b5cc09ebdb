/** Which provider and model a request uses, of those that are offered. */
import {
  type AiProviderChoice,
  type AiProviderId,
  LOCAL_AI_PROVIDER,
} from '../../../shared/ai/providers.ts'

export interface AiModelChoice {
  provider: AiProviderId
  /** Empty for the provider's own first model. */
  model: string
}

type Providers = readonly AiProviderChoice[]

/** How much there is to choose; a provider without a list of models is one choice. */
export function modelChoiceCount(providers: Providers): number {
  return providers.reduce((count, { models }) => count + Math.max(1, models.length), 0)
}

export function firstModelOf(provider: AiProviderId, providers: Providers): AiModelChoice {
  return { provider, model: modelsOf(provider, providers)[0] ?? '' }
}

/** What was chosen may be gone by now: the person's choice is kept, but another one is used. */
export function effectiveModel(
  chosen: AiModelChoice,
  providers: Providers,
  defaultProvider: AiProviderId,
): AiModelChoice {
  const isOffered = providers.some(({ id }) => id === chosen.provider)
  if (!isOffered) return firstModelOf(defaultProvider, providers)
  const hasModel = modelsOf(chosen.provider, providers).includes(chosen.model)
  return hasModel ? chosen : firstModelOf(chosen.provider, providers)
}

/** A privacy check starts with the model that sends nothing away. */
export function evaluationStart(
  evaluation: 'grade' | 'privacy',
  providers: Providers,
  defaultProvider: AiProviderId,
): AiProviderId {
  const hasLocal = providers.some(({ id }) => id === LOCAL_AI_PROVIDER)
  return evaluation === 'privacy' && hasLocal ? LOCAL_AI_PROVIDER : defaultProvider
}

function modelsOf(provider: AiProviderId, providers: Providers): readonly string[] {
  return providers.find(({ id }) => id === provider)?.models ?? []
}
