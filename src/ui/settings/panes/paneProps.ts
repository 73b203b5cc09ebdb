import type { SettingsTarget } from '../../foundation/settings/settingsTarget.ts'

/** What every pane gets. */
export interface PaneProps {
  /** The tab to show; null in a pane without tabs, and while their features hide all of them. */
  tab: string | null
  /** Leads to another place in Settings. */
  onNavigate: (target: SettingsTarget) => void
}
