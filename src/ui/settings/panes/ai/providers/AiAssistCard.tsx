/*
 * Lays out the card for AI assist: a note on what is sent, then, once the status is there, the
 * default provider, the hosted providers, the person's own server and a row for clearing the
 * activity. Until then a single line says that it is loading, or what went wrong. The default row
 * and the entries all draw from the one status that useAiStatus returns, and each entry gets
 * applyStatus to hand a new one back.
 */
import { KEYED_AI_PROVIDER_IDS } from '../../../../../shared/ai/providers.ts'
import { apiClient } from '../../../../foundation/api/apiClient.ts'
import { SettingRow } from '../../../../foundation/settings/SettingRow.tsx'
import { SettingsCard } from '../../../../foundation/settings/SettingsCard.tsx'
import { ConfirmedActionRow } from '../../ConfirmedActionRow.tsx'
import { useAiStatus } from '../useAiStatus.ts'
import { DefaultProviderRow } from './DefaultProviderRow.tsx'
import { ProviderEntry } from './ProviderEntry.tsx'

/**
 * Also the key under which the status of this provider is looked up, so it has to stay equal to
 * the shared provider id.
 */
const OWN_SERVER = 'openai-compatible'
/**
 * The own server is left out because it has a row of its own below, which a settings link can
 * open. Any other id added to the shared list appears among the hosted ones without a change here.
 */
const HOSTED = KEYED_AI_PROVIDER_IDS.filter((id) => id !== OWN_SERVER)

const HELP =
  'AI assist is a helper in the editors: it can write a first draft from a few words, improve what you wrote, or check a prompt. It needs an AI to do the work: the local model above, or a provider you add below.'

/** Who does the work of AI assist: the providers that the person sets up. */
export function AiAssistCard() {
  const { status, problem, applyStatus } = useAiStatus()
  return (
    <SettingsCard label="AI assist" help={HELP}>
      <p className="px-4 py-3 text-pretty text-text-2">
        When you use AI assist on a block or prompt, Brindlewick sends its name and text, plus any
        instruction you type, to the AI provider you choose here. Evaluate and Chat send what you
        ask about. Nothing is sent at any other time.
      </p>
      {status ? (
        <>
          <DefaultProviderRow status={status} />
          <SettingRow id="ai-providers">
            <ul className="mt-3 -mb-2 divide-y border-t">
              {HOSTED.map((id) => (
                <ProviderEntry
                  key={id}
                  id={id}
                  status={status.providers[id]}
                  onStatus={applyStatus}
                />
              ))}
            </ul>
          </SettingRow>
          <SettingRow id="ai-custom-server">
            <ul className="mt-3 -mb-2 border-t">
              <ProviderEntry
                id={OWN_SERVER}
                status={status.providers[OWN_SERVER]}
                onStatus={applyStatus}
                expandFor="ai-custom-server"
              />
            </ul>
          </SettingRow>
          <ActivityRow />
        </>
      ) : (
        <p role="status" className={problem ? 'px-4 py-3 text-danger' : 'px-4 py-3 text-text-3'}>
          {problem || 'Loading…'}
        </p>
      )}
    </SettingsCard>
  )
}

function ActivityRow() {
  // The sentence is returned only after the request has succeeded; a rejection goes on to the row,
  // which holds the text for that case.
  async function clear() {
    await apiClient.ai.clearActivity()
    return 'Activity cleared.'
  }
  return (
    <ConfirmedActionRow
      id="ai-activity"
      label="Clear activity"
      question="Clear AI assist activity?"
      text="This deletes the record of every AI assist run on this computer, including the token counts. Your blocks, prompts, and API keys aren't affected. This can't be undone."
      run={clear}
      otherwise="Could not clear the activity."
    />
  )
}
