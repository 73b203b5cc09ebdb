import type { LocalModelStatus } from '../../shared/ai/localModel.ts'
import { type AiProviderId, LOCAL_AI_PROVIDER } from '../../shared/ai/providers.ts'

/** What to call a model: null where its provider's name says enough. */
export function modelNameToShow(
  provider: AiProviderId | string,
  model: string | null,
  local: LocalModelStatus | undefined,
): string | null {
  if (!model) return null
  return provider === LOCAL_AI_PROVIDER ? localModelDisplayName(model, local) : model
}

/** Local models are stored by the names of their files. */
export function localModelDisplayName(
  name: string,
  local: LocalModelStatus | undefined,
): string | null {
  const installed = local?.modelName === name ? local.modelCredit?.displayName : undefined
  return installed ?? local?.modelNames[name] ?? null
}
