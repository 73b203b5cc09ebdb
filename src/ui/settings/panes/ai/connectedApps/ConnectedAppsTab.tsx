import { ExternalLink } from 'lucide-react'
import { CHROME_EXTENSION_PAGE } from '../../../../../shared/addresses.ts'
import type { AppSettings } from '../../../../../shared/settings/defaults.ts'
import { apiClient } from '../../../../foundation/api/apiClient.ts'
import { buttonVariants } from '../../../../foundation/controls/Button.tsx'
import { OutsideLink } from '../../../../foundation/controls/OutsideLink.tsx'
import { Radio, RadioGroup } from '../../../../foundation/controls/RadioGroup.tsx'
import { GuideLink } from '../../../../foundation/guides/GuideLink.tsx'
import { RowStatus } from '../../../../foundation/settings/RowStatus.tsx'
import { SettingRow } from '../../../../foundation/settings/SettingRow.tsx'
import { SettingsCard } from '../../../../foundation/settings/SettingsCard.tsx'
import { useSettings } from '../../../../foundation/state/useSettings.tsx'
import { useRequest } from '../../../../foundation/useRequest.ts'
import { AgentsRow } from './AgentsRow.tsx'
import { TokenPanel } from './TokenPanel.tsx'

type AccessLevel = AppSettings['externalAccess']

const ACCESS_OPTIONS: readonly { value: AccessLevel; label: string; detail: string }[] = [
  {
    value: 'full',
    label: 'Full access',
    detail: 'Search, read, create, edit, and delete your blocks and prompts.',
  },
  {
    value: 'read-only',
    label: 'Read-only',
    detail: "Search and read only. They can't change anything or export your whole library.",
  },
  { value: 'off', label: 'Off', detail: "Connected apps can't reach your library." },
]

/** Programs outside Brindlewick that use the library. What they may do stands first. */
export function ConnectedAppsTab() {
  return (
    <>
      <SettingsCard label="Access">
        <AccessRow />
      </SettingsCard>
      <SettingsCard label="Browser">
        <ExtensionRow />
      </SettingsCard>
      <SettingsCard label="AI agents">
        <AgentsRow />
        <AgentTokenRow />
      </SettingsCard>
    </>
  )
}

function AccessRow() {
  const { settings, updateSettings } = useSettings()
  const { run, running, problem } = useRequest('Could not save the setting.')
  const change = (externalAccess: AccessLevel) =>
    run(async () => void (await updateSettings({ externalAccess })))

  return (
    <SettingRow id="connected-access">
      <RadioGroup
        aria-label="What connected apps can do"
        value={settings.externalAccess}
        disabled={running}
        onValueChange={(value) => change(value as AccessLevel)}
        className="mt-2"
      >
        {ACCESS_OPTIONS.map(({ value, label, detail }) => (
          <Radio key={value} value={value}>
            <span className="block">{label}</span>
            <span className="block text-caption text-text-3">{detail}</span>
          </Radio>
        ))}
      </RadioGroup>
      <RowStatus message={problem ? { kind: 'error', text: problem } : null} />
      <p className="mt-2 text-caption text-text-3">
        If an AI agent is open when you change this, restart it to update what it can do.
      </p>
    </SettingRow>
  )
}

function ExtensionRow() {
  return (
    <SettingRow
      id="chrome-extension"
      control={
        <OutsideLink
          href={CHROME_EXTENSION_PAGE}
          className={buttonVariants({ variant: 'outline', size: 'sm' })}
        >
          <ExternalLink aria-hidden />
          Install from Chrome Web Store
        </OutsideLink>
      }
    >
      <p className="mt-2 text-text-2">
        After you install it, paste this extension token into the extension.
      </p>
      <TokenPanel
        caption="Extension token"
        token={apiClient.extensionToken}
        label="Regenerate extension token"
        text="The Chrome extension stops working until you paste the new token into it. AI agents aren't affected. This can't be undone."
        done="New token generated. Paste it into the Chrome extension."
      />
    </SettingRow>
  )
}

function AgentTokenRow() {
  return (
    <SettingRow
      id="agent-token"
      control={
        <GuideLink slug="mcp-server" anchor="connect-another-ai-app-by-hand">
          Setup guide
        </GuideLink>
      }
    >
      <p className="mt-2 max-w-128 text-text-2">
        AI agents added with Connect above use this token automatically. Give it only to an agent
        you set up yourself, and keep it private.
      </p>
      <TokenPanel
        caption="API token"
        token={apiClient.apiToken}
        label="Regenerate API token"
        text="AI agents added with Connect pick up the new token on their own. One you set up by hand stops working until you give it the new token. The Chrome extension isn't affected. This can't be undone."
        done="New token generated."
      />
    </SettingRow>
  )
}
