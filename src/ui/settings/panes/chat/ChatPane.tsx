import { Button } from '../../../foundation/controls/Button.tsx'
import { SettingRow } from '../../../foundation/settings/SettingRow.tsx'
import { SettingsCard } from '../../../foundation/settings/SettingsCard.tsx'
import { useFeature } from '../../../foundation/state/useSettings.tsx'
import type { PaneProps } from '../panes.ts'
import { DeleteAllChatsRow } from './DeleteAllChatsRow.tsx'
import { LocalModelToolsRow } from './LocalModelToolsRow.tsx'

export function ChatPane({ onNavigate }: PaneProps) {
  const hasChat = useFeature('chat')
  if (!hasChat) {
    return <p className="text-text-3">Turn on Chat in Features to see its settings here.</p>
  }
  return (
    <SettingsCard>
      <SettingRow
        id="chat-instruction"
        control={
          <Button
            variant="outline"
            size="sm"
            onClick={() =>
              onNavigate({ pane: 'ai', section: 'ai-instructions', aiInstruction: 'chat' })
            }
          >
            Edit chat instructions
          </Button>
        }
      />
      <LocalModelToolsRow />
      <DeleteAllChatsRow />
    </SettingsCard>
  )
}
