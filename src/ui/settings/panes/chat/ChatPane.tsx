/*
 * Chooses which chat settings to show from the features that are on and the tab that is open.
 * Without chat there is just a hint where to turn it on. The web tabs part has bookmarks, history
 * and clearing; otherwise the chat part leads to the instructions in the AI pane and shows the
 * local model's tools and the deletion of chats.
 */
import { Button } from '../../../foundation/controls/Button.tsx'
import { SettingRow } from '../../../foundation/settings/SettingRow.tsx'
import { SettingsCard } from '../../../foundation/settings/SettingsCard.tsx'
import { useFeature } from '../../../foundation/state/useSettings.tsx'
import { BookmarksEditor } from '../../../web/BookmarksEditor.tsx'
import type { PaneProps } from '../paneProps.ts'
import { ClearBrowsingDataRow } from './ClearBrowsingDataRow.tsx'
import { DeleteAllChatsRow } from './DeleteAllChatsRow.tsx'
import { LocalModelToolsRow } from './LocalModelToolsRow.tsx'
import { WebHistoryRow } from './WebHistoryRow.tsx'

export function ChatPane({ tab, onNavigate }: PaneProps) {
  const hasChat = useFeature('chat')
  // Read before the early return below, since React needs the same hooks in the same order on
  // every render.
  const hasWebTabs = useFeature('webTabs')
  if (!hasChat) {
    return <p className="text-text-3">Turn on Chat in Features to see its settings here.</p>
  }
  // With web tabs turned off, this tab falls through to the general chat settings instead of
  // showing an empty pane.
  if (tab === 'web-tabs' && hasWebTabs) {
    return (
      <SettingsCard>
        <SettingRow id="web-bookmarks">
          <div className="mt-2">
            <BookmarksEditor />
          </div>
        </SettingRow>
        <WebHistoryRow />
        <ClearBrowsingDataRow />
      </SettingsCard>
    )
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
