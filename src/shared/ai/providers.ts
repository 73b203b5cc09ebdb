export const AI_PROVIDER_IDS = [
  'openai',
  'anthropic',
  'google',
  'xai',
  'openai-compatible',
  'local',
] as const

export type AiProviderId = (typeof AI_PROVIDER_IDS)[number]

/** The model that the application itself runs on this computer. */
export const LOCAL_AI_PROVIDER = 'local'

type KeyedAiProviderId = Exclude<AiProviderId, typeof LOCAL_AI_PROVIDER>

/** The providers that the person sets up, with an API key or a server address. */
export const KEYED_AI_PROVIDER_IDS = AI_PROVIDER_IDS.filter(
  (id): id is KeyedAiProviderId => id !== LOCAL_AI_PROVIDER,
)

const LOCAL_FIRST: readonly AiProviderId[] = [LOCAL_AI_PROVIDER, ...KEYED_AI_PROVIDER_IDS]

type AiProviderInfo = {
  label: string
  /** Used until the person picks another model; empty when there is none. */
  defaultModel: string
  requiresBaseUrl: boolean
  requiresKey: boolean
  /** The hint in an empty model field. */
  modelPlaceholder: string
}

export const AI_PROVIDERS: Record<AiProviderId, AiProviderInfo> = {
  openai: {
    label: 'OpenAI',
    defaultModel: 'gpt-5.4-mini',
    requiresBaseUrl: false,
    requiresKey: true,
    modelPlaceholder: 'gpt-5.4-mini',
  },
  anthropic: {
    label: 'Anthropic',
    defaultModel: 'claude-sonnet-5',
    requiresBaseUrl: false,
    requiresKey: true,
    modelPlaceholder: 'claude-sonnet-5',
  },
  google: {
    label: 'Google Gemini',
    defaultModel: 'gemini-3.8-flash',
    requiresBaseUrl: false,
    requiresKey: true,
    modelPlaceholder: 'gemini-3.8-flash',
  },
  xai: {
    label: 'xAI (Grok)',
    defaultModel: 'grok-4.3',
    requiresBaseUrl: false,
    requiresKey: true,
    modelPlaceholder: 'grok-4.3',
  },
  'openai-compatible': {
    label: 'OpenAI-compatible server',
    defaultModel: '',
    requiresBaseUrl: true,
    requiresKey: false,
    modelPlaceholder: 'llama3.2',
  },
  local: {
    label: 'Local model',
    defaultModel: '',
    requiresBaseUrl: false,
    requiresKey: false,
    modelPlaceholder: '',
  },
}

/** The default before anybody chooses one: as long as it can't be used, it counts as nobody's choice. */
export const FIRST_DEFAULT_PROVIDER: AiProviderId = 'openai'

/** The setting `ai`. */
export type AiSettings = {
  /** Stays as the person chose it, even while that provider is not set up. */
  defaultProvider: AiProviderId
  /** The chosen model of each provider, which comes first in its list. */
  models: Record<AiProviderId, string>
  /** Further models that the person added; the local model never has any. */
  extraModels: Record<AiProviderId, string[]>
  /** To whom texts may go from this computer without another question. */
  noticeAcknowledged: AcknowledgedProviders
}

/** The providers that a question named, and that the person doesn't want to be asked about again. */
type AcknowledgedProviders = {
  chosen: AiProviderId[]
  /** Who makes the local model the default may do so to keep every text on this computer. */
  insteadOfLocal: AiProviderId[]
}

type AiModelLists = Pick<AiSettings, 'models' | 'extraModels'>

/** A provider as a picker offers it; its first model is preselected. */
export type AiProviderChoice = {
  id: AiProviderId
  label: string
  models: string[]
  /** Names to show in place of the models' own. */
  modelLabels?: Record<string, string>
}

export function isAiProviderId(value: unknown): value is AiProviderId {
  return (AI_PROVIDER_IDS as readonly unknown[]).includes(value)
}

export function isValidAiBaseUrl(value: string): boolean {
  const url = URL.parse(value)
  if (!url) return false
  return (url.protocol === 'http:' || url.protocol === 'https:') && url.hostname !== ''
}

export function defaultAiModels(): Record<AiProviderId, string> {
  return forEachProvider((id) => AI_PROVIDERS[id].defaultModel)
}

export function defaultExtraAiModels(): Record<AiProviderId, string[]> {
  return forEachProvider(() => [])
}

/** The models that a keyed provider offers, the chosen one first. */
export function registeredModels(ai: AiModelLists, id: AiProviderId): string[] {
  if (id === LOCAL_AI_PROVIDER) return []
  const names = [ai.models[id], ...(ai.extraModels[id] ?? [])].map((name) => name.trim())
  return [...new Set(names.filter((name) => name !== ''))]
}

/**
 * Makes a model the chosen one of its provider. A model that is already in the
 * list swaps places with the former first one, so that the others keep theirs.
 */
export function withFirstModel(ai: AiModelLists, id: AiProviderId, model: string): AiModelLists {
  const [first, ...others] = registeredModels(ai, id)
  if (first === model) return { models: ai.models, extraModels: ai.extraModels }

  const former = first === undefined ? [] : [first]
  const extras = others.includes(model)
    ? others.flatMap((name) => (name === model ? former : [name]))
    : [...former, ...others]
  return {
    models: { ...ai.models, [id]: model },
    extraModels: { ...ai.extraModels, [id]: extras },
  }
}

/**
 * The provider to use when a request names none: the saved default; while that
 * can't be used the local model, which costs nothing and sends nothing away; else
 * the first that can.
 */
export function resolveDefaultAiProvider(
  saved: AiProviderId,
  usable: (id: AiProviderId) => boolean,
): AiProviderId | undefined {
  return [saved, ...LOCAL_FIRST].find(usable)
}

/** Whether the person is asked before a text goes to this provider. */
export function needsFirstUseNotice(
  provider: AiProviderId,
  ai: AiSettings,
  usable: (id: AiProviderId) => boolean,
): boolean {
  if (provider === LOCAL_AI_PROVIDER) return false
  const { chosen, insteadOfLocal } = ai.noticeAcknowledged
  const known = missingChoice(ai, usable) === LOCAL_AI_PROVIDER ? insteadOfLocal : chosen
  return !known.includes(provider)
}

export function withAcknowledgedProvider(
  ai: AiSettings,
  provider: AiProviderId,
  usable: (id: AiProviderId) => boolean,
): AiSettings {
  const { chosen, insteadOfLocal } = ai.noticeAcknowledged
  const withIt = (list: AiProviderId[]) => [...new Set([...list, provider])]
  return {
    ...ai,
    noticeAcknowledged: {
      chosen: withIt(chosen),
      insteadOfLocal:
        missingChoice(ai, usable) === LOCAL_AI_PROVIDER ? withIt(insteadOfLocal) : insteadOfLocal,
    },
  }
}

/** The default that the person has chosen, where it can't be used here. */
export function missingChoice(
  { defaultProvider }: AiSettings,
  usable: (id: AiProviderId) => boolean,
): AiProviderId | null {
  const isChosen = defaultProvider !== FIRST_DEFAULT_PROVIDER
  return isChosen && !usable(defaultProvider) ? defaultProvider : null
}

/** The provider that an AI control starts with. */
export function startingAiProvider(
  choices: readonly AiProviderChoice[],
  savedDefault: AiProviderId,
): AiProviderId {
  const isOffered = (id: AiProviderId) => choices.some((choice) => choice.id === id)
  return resolveDefaultAiProvider(savedDefault, isOffered) ?? savedDefault
}

/** The providers that are set up, the local model first. */
export function configuredAiProviderChoices(
  configured: (id: AiProviderId) => boolean,
  modelsOf: (id: AiProviderId) => string[] = () => [],
  modelLabelsOf: (id: AiProviderId) => Record<string, string> | undefined = () => undefined,
): AiProviderChoice[] {
  return LOCAL_FIRST.filter(configured).map((id) => {
    const choice = { id, label: AI_PROVIDERS[id].label, models: modelsOf(id) }
    const modelLabels = modelLabelsOf(id) ?? {}
    return Object.keys(modelLabels).length > 0 ? { ...choice, modelLabels } : choice
  })
}

/** What the picker of the default provider lists: here the local model comes last. */
export function defaultProviderChoices(
  localInstalled: boolean,
  current: AiProviderId,
): AiProviderId[] {
  const offersLocal = localInstalled || current === LOCAL_AI_PROVIDER
  return offersLocal ? [...AI_PROVIDER_IDS] : [...KEYED_AI_PROVIDER_IDS]
}

/** The model that a connection test names, from the rows that the person is editing. */
export function modelToTest(
  drafts: readonly string[],
  selected: number | undefined,
): string | undefined {
  return (selected === undefined ? undefined : drafts[selected]?.trim()) || undefined
}

function forEachProvider<Value>(make: (id: AiProviderId) => Value): Record<AiProviderId, Value> {
  const pairs = AI_PROVIDER_IDS.map((id) => [id, make(id)])
  return Object.fromEntries(pairs) as Record<AiProviderId, Value>
}
