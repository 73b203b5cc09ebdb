/*
 * Works out two providers from the saved default and from which ones are configured: the one to
 * start with now, and the one that is resolved when the local model is left out of account.
 */
import {
  type AiProviderId,
  configuredAiProviderChoices,
  LOCAL_AI_PROVIDER,
  resolveDefaultAiProvider,
  startingAiProvider,
} from '../../../../../shared/ai/providers.ts'
import type { AiStatus } from '../../../../../shared/ai/status.ts'
import { useSettings } from '../../../../foundation/state/useSettings.tsx'

/** Whom AI assist asks now, and whom once the local model is gone. */
export function useAssistProvider(status: AiStatus | null) {
  const { defaultProvider } = useSettings().settings.ai
  // Until the status has arrived, no provider counts as set up.
  const isSetUp = (id: AiProviderId) => status?.providers[id].configured ?? false
  return {
    provider: startingAiProvider(configuredAiProviderChoices(isSetUp), defaultProvider),
    withoutLocal: resolveDefaultAiProvider(
      defaultProvider,
      (id) => id !== LOCAL_AI_PROVIDER && isSetUp(id),
    ),
  }
}
