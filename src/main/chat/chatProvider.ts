/** Who answers a chat. */
import {
  AI_PROVIDERS,
  type AiProviderId,
  LOCAL_AI_PROVIDER,
  resolveDefaultAiProvider,
} from '../../shared/ai/providers.ts'
import { AppError } from '../../shared/errors.ts'
import { modelForProvider } from '../ai/providers/resolveProvider.ts'
import { isProviderSetUp } from '../ai/status.ts'
import { getSettings } from '../storage/settings.ts'

/** The provider of a new chat for which none was named. */
export function startingChatProvider(): AiProviderId {
  const { defaultProvider } = getSettings().ai
  return resolveDefaultAiProvider(defaultProvider, isProviderSetUp) ?? defaultProvider
}

export function assertChatProviderSetUp(provider: AiProviderId) {
  if (isProviderSetUp(provider)) return
  const step =
    provider === LOCAL_AI_PROVIDER
      ? 'Download the local model'
      : `Set up ${AI_PROVIDERS[provider].label}`
  throw new AppError(409, `${step} in Settings → AI & connected apps first.`)
}

/** There is only one local model; any other provider uses what was asked for, or the chosen one. */
export function chatModelFor(provider: AiProviderId, asked: string | undefined): string {
  const isChosen = asked !== undefined && provider !== LOCAL_AI_PROVIDER
  return isChosen ? asked : modelForProvider(provider, getSettings().ai.models)
}
