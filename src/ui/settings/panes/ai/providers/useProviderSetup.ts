import { useState } from 'react'
import { AI_PROVIDERS, type AiProviderId, modelToTest } from '../../../../../shared/ai/providers.ts'
import type { AiProviderStatus, AiStatus } from '../../../../../shared/ai/status.ts'
import { apiClient } from '../../../../foundation/api/apiClient.ts'
import { problemSentence } from '../../../../foundation/api/problemSentence.ts'
import { useRowRequest } from '../../../../foundation/settings/useRowRequest.ts'
import { useSettings } from '../../../../foundation/state/useSettings.tsx'

export interface ProviderSetup {
  id: AiProviderId
  status: AiProviderStatus
  /** Takes what the back end answers to a change. */
  onStatus: (status: AiStatus) => void
}

export type ProviderFormState = ReturnType<typeof useProviderSetup>

/** Else the answer to the saved key would be taken for one to the key that was just pasted. */
const NOT_SAVED = "Your changes aren't saved, so they weren't tested."

const keyOf = (models: readonly string[]) => models.join('\n')

type Step = 'save' | 'remove' | 'test'

/** Known by its id: the one below takes the place of a row that goes. */
interface ModelRow {
  id: number
  name: string
}
let rows = 0
const newRow = (name: string): ModelRow => ({ id: rows++, name })

/** What the person types to set up a provider, and the steps that save and try it. */
export function useProviderSetup({ id, status, onStatus }: ProviderSetup) {
  const { settings, updateSettings } = useSettings()
  const saved = [...new Set([settings.ai.models[id], ...settings.ai.extraModels[id]])]
  const { requiresBaseUrl } = AI_PROVIDERS[id]

  const [key, setKey] = useState('')
  const [baseUrl, setBaseUrl] = useState(status.baseUrl ?? '')
  const [models, setModels] = useState(() => saved.map(newRow))
  /** The saved list that the fields were filled from; null: to be filled anew. */
  const [takenFrom, setTakenFrom] = useState<string | null>(keyOf(saved))
  /** The row whose model a test tries: the one whose field last had the focus. */
  const [selected, setSelected] = useState<number | undefined>()
  const { run, running, message } = useRowRequest()
  const [step, setStep] = useState<Step | null>(null)

  // The list was saved here, put in another order by the picker, or came from another computer.
  if (keyOf(saved) !== takenFrom) {
    setTakenFrom(keyOf(saved))
    setModels(saved.map(newRow))
    setSelected(undefined)
  }

  const typed = models.map(({ name }) => name.trim())
  const first = typed[0] ?? ''
  const others = typed.slice(1).filter((name) => name !== '')
  const modelsChanged = keyOf([first, ...others]) !== keyOf(saved)
  const keyChanged = key.trim() !== ''
  const addressChanged = requiresBaseUrl && baseUrl.trim() !== (status.baseUrl ?? '')

  function act(next: Step, request: () => Promise<string>, failed: (error: unknown) => string) {
    setStep(next)
    return run(request, failed)
  }

  async function save() {
    let { configured } = status
    if (modelsChanged) {
      await updateSettings(({ ai }) => ({
        ai: {
          ...ai,
          models: { ...ai.models, [id]: first },
          extraModels: { ...ai.extraModels, [id]: others },
        },
      }))
    }
    if (keyChanged || addressChanged) {
      const next = await apiClient.ai.saveKey(id, {
        ...(keyChanged && { key: key.trim() }),
        ...(requiresBaseUrl && { baseUrl: baseUrl.trim() }),
      })
      onStatus(next)
      configured = next.providers[id].configured
      setKey('')
      setBaseUrl(next.providers[id].baseUrl ?? '')
    }
    // Also where the list comes back as it was: an emptied field shows its model again.
    setTakenFrom(null)
    // The button for it may be out of sight.
    const isOff = configured && !settings.features.aiAssist
    return isOff ? 'Saved. To use AI assist, turn it on above.' : 'Saved.'
  }

  async function remove() {
    const next = await apiClient.ai.removeKey(id)
    setKey('')
    setBaseUrl('')
    onStatus(next)
    return 'Removed.'
  }

  const chosen = modelToTest(
    typed,
    models.findIndex(({ id }) => id === selected),
  )
  const tested = chosen ?? saved[0]?.trim()

  async function test() {
    const { model, reply } = await apiClient.ai.test(id, chosen)
    return aboutSaved(reply ? `Connected. ${model} replied: "${reply}"` : `Connected to ${model}.`)
  }
  const aboutSaved = (text: string) =>
    keyChanged || addressChanged ? `${NOT_SAVED} ${text}` : text

  return {
    key,
    setKey,
    baseUrl,
    setBaseUrl,
    models,
    selected,
    select: setSelected,
    changeModel: (id: number, name: string) =>
      setModels(models.map((row) => (row.id === id ? { id, name } : row))),
    addModel: () => setModels([...models, newRow('')]),
    removeModel: (id: number) => setModels(models.filter((row) => row.id !== id)),
    busy: running ? step : null,
    message,
    canSave: modelsChanged || keyChanged || addressChanged,
    save: () => act('save', save, (error) => problemSentence(error, 'Could not save.')),
    remove: () => act('remove', remove, (error) => problemSentence(error, 'Could not remove.')),
    test: () =>
      act('test', test, (error) => {
        const reason = problemSentence(error, 'The connection test failed.')
        return aboutSaved(tested ? `Testing ${tested} failed. ${reason}` : reason)
      }),
  }
}
