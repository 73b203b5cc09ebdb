/*
 * Gathers what is set up for AI from the settings, the keys and the local model, in the form that
 * `AiStatus` gives it. Both ways to ask end in `statusWith` and differ only in how they come by
 * the local model's part: at once, or after waiting for its offers. `isProviderSetUp` decides for
 * the status as well as for the choice of the default provider, so the two can't disagree.
 */
import type { LocalModelStatus } from '../../shared/ai/localModel.ts'
import {
  AI_PROVIDER_IDS,
  type AiProviderId,
  type AiSettings,
  LOCAL_AI_PROVIDER,
  registeredModels,
  resolveDefaultAiProvider,
} from '../../shared/ai/providers.ts'
import type { AiProviderStatus, AiStatus } from '../../shared/ai/status.ts'
import { usesModels } from '../../shared/settings/features.ts'
import { getSettings } from '../storage/settings.ts'
import { localModel } from './localModel.ts'
import { getAiBaseUrl, getAiKey, isKeyedProviderSetUp, keyHint } from './providers/keys.ts'

/** What is set up. It waits for nothing: every request for AI asks first. */
export function getAiStatus(): AiStatus {
  return statusWith(localModel().status())
}

/** The same, with the local models that this computer could have. */
export async function getAiStatusWithOffers(
  options: { waitForCatalog?: boolean } = {},
): Promise<AiStatus> {
  const { waitForCatalog = false } = options
  return statusWith(await localModel().statusWithOffers({ waitForCatalog }))
}

export function isProviderSetUp(provider: AiProviderId): boolean {
  return provider === LOCAL_AI_PROVIDER
    ? localModel().installed() !== null
    : isKeyedProviderSetUp(provider)
}

/** Starts the local model's server early when AI assist would use it anyway. */
export function startLocalModelIfDefault() {
  // Reading the settings is inside the `try` too: an early start is only a gain in time, so an
  // error thrown here is logged and doesn't reach the caller.
  try {
    const { ai, features } = getSettings()
    // Where no feature uses models, nothing is started, even if the local model is the default.
    if (!usesModels(features)) return
    const provider = resolveDefaultAiProvider(ai.defaultProvider, isProviderSetUp)
    if (provider === LOCAL_AI_PROVIDER) localModel().warmUp()
  } catch (error) {
    console.error('[Brindlewick] Could not start the local model:', error)
  }
}

function statusWith(local: LocalModelStatus): AiStatus {
  const { ai } = getSettings()
  const providers = AI_PROVIDER_IDS.map((id) => [id, providerStatus(id, ai)])
  return {
    providers: Object.fromEntries(providers) as AiStatus['providers'],
    defaultProvider: ai.defaultProvider,
    local,
  }
}

function providerStatus(provider: AiProviderId, ai: AiSettings): AiProviderStatus {
  const configured = isProviderSetUp(provider)
  if (provider === LOCAL_AI_PROVIDER) {
    const model = localModel().installed()?.name
    // Without an installed model, the name is empty and the list has no entry, rather than one
    // empty name.
    return { configured, model: model ?? '', models: model === undefined ? [] : [model] }
  }
  // Only this provider has an address that a person enters. For the others the field is left out,
  // not sent as null.
  const baseUrl = provider === 'openai-compatible' ? getAiBaseUrl() : null
  // Only the hint goes into the status, never the key itself.
  const hint = keyHint(getAiKey(provider) ?? '')
  return {
    configured,
    model: ai.models[provider],
    models: registeredModels(ai, provider),
    ...(baseUrl !== null && { baseUrl }),
    ...(hint !== '' && { keyHint: hint }),
  }
}
