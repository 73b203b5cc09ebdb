import { Info } from 'lucide-react'
import {
  AI_PROVIDERS,
  type AiProviderChoice,
  type AiProviderId,
  defaultProviderChoices,
  LOCAL_AI_PROVIDER,
  registeredModels,
  resolveDefaultAiProvider,
  withFirstModel,
} from '../../../../../shared/ai/providers.ts'
import type { AiStatus } from '../../../../../shared/ai/status.ts'
import { localModelDisplayName } from '../../../../assist/modelNames.ts'
import { AiModelPicker } from '../../../../assist/models/AiModelPicker.tsx'
import type { AiModelChoice } from '../../../../assist/models/modelChoice.ts'
import { descriptionId, SettingRow } from '../../../../foundation/settings/SettingRow.tsx'
import { useSettingChange } from '../../../../foundation/settings/useSettingChange.ts'
import { useSettings } from '../../../../foundation/state/useSettings.tsx'

/** What AI assist and new chats start with: a provider, and the first of its models. */
export function DefaultProviderRow({ status }: { status: AiStatus }) {
  const { ai } = useSettings().settings
  const change = useSettingChange()
  const { defaultProvider: saved } = ai

  const options = defaultProviderChoices(status.local.installed, saved).map(
    (id): AiProviderChoice => {
      const { configured, models } = status.providers[id]
      const isLocal = id === LOCAL_AI_PROVIDER
      const missing = isLocal ? ' (not downloaded)' : ' (not set up)'
      return {
        id,
        label: AI_PROVIDERS[id].label + (configured ? '' : missing),
        models: isLocal ? models : registeredModels(ai, id),
        ...(isLocal && { modelLabels: localNames(models, status) }),
      }
    },
  )
  const [model = ''] = options.find(({ id }) => id === saved)?.models ?? []

  function choose({ provider, model }: AiModelChoice) {
    change(({ ai }) => ({
      ai: {
        ...ai,
        ...(provider !== LOCAL_AI_PROVIDER && model && withFirstModel(ai, provider, model)),
        defaultProvider: provider,
      },
    }))
  }

  const instead = insteadSentence(saved, status)
  return (
    <SettingRow
      id="ai-default-provider"
      htmlFor="ai-default-provider-picker"
      control={
        <AiModelPicker
          id="ai-default-provider-picker"
          aria-describedby={descriptionId('ai-default-provider')}
          options={options}
          value={{ provider: saved, model }}
          onChange={choose}
          className="w-65"
        />
      }
    >
      {instead && (
        <p className="mt-2 flex gap-1.5 text-text-2">
          <Info aria-hidden className="mt-0.5 text-text-3" />
          {instead}
        </p>
      )}
    </SettingRow>
  )
}

/** The one that is used while the chosen one can't be. */
function insteadSentence(saved: AiProviderId, { providers }: AiStatus): string | null {
  const used = resolveDefaultAiProvider(saved, (id) => providers[id].configured)
  if (!used || used === saved) return null
  const missing = saved === LOCAL_AI_PROVIDER ? "isn't downloaded" : "isn't set up"
  const name = used === LOCAL_AI_PROVIDER ? 'the local model' : AI_PROVIDERS[used].label
  return `${AI_PROVIDERS[saved].label} ${missing} on this computer, so AI assist uses ${name}.`
}

function localNames(models: readonly string[], { local }: AiStatus): Record<string, string> {
  return Object.fromEntries(
    models.map((name) => [name, localModelDisplayName(name, local) ?? name]),
  )
}
