import {
  AI_PROVIDER_IDS,
  type AiProviderId,
  type AiSettings,
  defaultAiModels,
  defaultExtraAiModels,
  isAiProviderId,
  KEYED_AI_PROVIDER_IDS,
} from '../../shared/ai/providers.ts'
import { cutText } from '../../shared/cutText.ts'
import { isPlainObject } from '../../shared/isPlainObject.ts'
import { textsOf } from '../../shared/json/textsOf.ts'
import { MAX_MODEL_NAME_LENGTH } from '../../shared/schemas/settings.ts'

/** The setting `ai` from whatever is stored. */
export function normalizeAiSettings(stored: unknown): AiSettings {
  const ai = isPlainObject(stored) ? stored : {}
  const storedModels = isPlainObject(ai.models) ? ai.models : {}
  const storedExtras = isPlainObject(ai.extraModels) ? ai.extraModels : {}
  // Older versions stored one mark for all providers, which says yes to none.
  const acknowledged = isPlainObject(ai.noticeAcknowledged) ? ai.noticeAcknowledged : {}
  const models = defaultAiModels()
  const extraModels = defaultExtraAiModels()
  for (const id of AI_PROVIDER_IDS) models[id] = modelNames([storedModels[id]])[0] ?? models[id]
  for (const id of KEYED_AI_PROVIDER_IDS) extraModels[id] = modelNames(storedExtras[id])
  return {
    defaultProvider: isAiProviderId(ai.defaultProvider) ? ai.defaultProvider : 'openai',
    models,
    extraModels,
    noticeAcknowledged: {
      chosen: providerIds(acknowledged.chosen),
      insteadOfLocal: providerIds(acknowledged.insteadOfLocal),
    },
  }
}

type StoredAiSettings = Omit<AiSettings, 'models'> & { models: Partial<AiSettings['models']> }

/** As it is stored, sent and exported: a newer version may have another model where nobody chose one. */
export function withChosenModels(value: unknown): StoredAiSettings {
  const ai = normalizeAiSettings(value)
  const defaults = defaultAiModels()
  const chosen = AI_PROVIDER_IDS.filter((id) => ai.models[id] !== defaults[id])
  return { ...ai, models: Object.fromEntries(chosen.map((id) => [id, ai.models[id]])) }
}

function providerIds(stored: unknown): AiProviderId[] {
  return Array.isArray(stored) ? AI_PROVIDER_IDS.filter((id) => stored.includes(id)) : []
}

/** The usable names of a list, each once. */
function modelNames(stored: unknown): string[] {
  const names = textsOf(stored).map((name) => cutText(name.trim(), MAX_MODEL_NAME_LENGTH))
  return [...new Set(names.filter((name) => name !== ''))]
}
