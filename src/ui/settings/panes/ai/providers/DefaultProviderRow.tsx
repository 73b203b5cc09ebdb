/*
 * Draws the picker for the default provider and its model, with a note below it where another
 * provider is used instead or AI assist is off. No default model is saved by itself: it is the
 * first in the provider's list, so choosing one goes through withFirstModel. Options, note and the
 * provider really used are worked out on each render from the settings and the status, so a change
 * to either shows without state kept here.
 */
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
import { Button } from '../../../../foundation/controls/Button.tsx'
import { descriptionId, SettingRow } from '../../../../foundation/settings/SettingRow.tsx'
import { useSettingChange } from '../../../../foundation/settings/useSettingChange.ts'
import { useSettings } from '../../../../foundation/state/useSettings.tsx'
import { useRequest } from '../../../../foundation/useRequest.ts'

/** What AI assist and new chats start with: a provider, and the first of its models. */
export function DefaultProviderRow({ status }: { status: AiStatus }) {
  const { ai, features } = useSettings().settings
  const change = useSettingChange()
  const { run } = useRequest()
  const { defaultProvider: saved } = ai

  const options = defaultProviderChoices(status.local.installed, saved).map(
    (id): AiProviderChoice => {
      const { configured, models } = status.providers[id]
      const isLocal = id === LOCAL_AI_PROVIDER
      // A provider that isn't configured can still be an option; its label then ends in one of
      // these, depending on whether it is the local model.
      const missing = isLocal ? ' (not downloaded)' : ' (not set up)'
      return {
        id,
        label: AI_PROVIDERS[id].label + (configured ? '' : missing),
        models: isLocal ? models : registeredModels(ai, id),
        ...(isLocal && { modelLabels: localNames(models, status) }),
      }
    },
  )
  // Falls back to an empty name where the saved provider isn't among the options or has no models.
  const [model = ''] = options.find(({ id }) => id === saved)?.models ?? []

  function choose({ provider, model }: AiModelChoice) {
    // Works from the settings handed to it, not from those of this render. For the local model, or
    // without a model name, the inner spread adds nothing and just the provider changes.
    // defaultProvider comes last so that nothing spread before it can override it.
    change(({ ai }) => ({
      ai: {
        ...ai,
        ...(provider !== LOCAL_AI_PROVIDER && model && withFirstModel(ai, provider, model)),
        defaultProvider: provider,
      },
    }))
  }

  // Can differ from the saved provider when that one isn't configured, and be undefined when none
  // is found.
  const used = resolveDefaultAiProvider(saved, (id) => status.providers[id].configured)
  // The local model says it in its own card.
  const isOff = !features.aiAssist && used !== undefined && used !== LOCAL_AI_PROVIDER
  // The other feature switches are copied along, since `features` is replaced as a whole.
  const turnOn = () =>
    run(() => change((latest) => ({ features: { ...latest.features, aiAssist: true } })))
  // Ends as a sentence, null or false, and the last two draw nothing. With AI assist off and the
  // local model in use, for example, isOff is false and there is no note.
  const note = features.aiAssist
    ? insteadSentence(saved, used)
    : isOff && 'AI assist is turned off.'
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
      {note && (
        <div className="mt-2 flex flex-wrap items-center justify-between gap-x-4 gap-y-2">
          <p className="flex gap-1.5 text-text-2">
            <Info aria-hidden className="mt-0.5 text-text-3" />
            {note}
          </p>
          {isOff && (
            <Button variant="outline" size="sm" onClick={turnOn}>
              Turn on AI assist
            </Button>
          )}
        </div>
      )}
    </SettingRow>
  )
}

/** The one that is used while the chosen one can't be. */
function insteadSentence(saved: AiProviderId, used: AiProviderId | undefined): string | null {
  if (!used || used === saved) return null
  // This half speaks of the saved provider, the name after it of the one used in its place.
  const missing = saved === LOCAL_AI_PROVIDER ? "isn't downloaded" : "isn't set up"
  const name = used === LOCAL_AI_PROVIDER ? 'the local model' : AI_PROVIDERS[used].label
  return `${AI_PROVIDERS[saved].label} ${missing} on this computer, so AI assist uses ${name}.`
}

/**
 * A model without a display name is labelled with its raw name, so each has an entry.
 */
function localNames(models: readonly string[], { local }: AiStatus): Record<string, string> {
  return Object.fromEntries(
    models.map((name) => [name, localModelDisplayName(name, local) ?? name]),
  )
}
