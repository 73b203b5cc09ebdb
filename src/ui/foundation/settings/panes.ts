/**
 * What there is in Settings. Pane list, search and rows all read these tables: what isn't in them
 * shows nowhere, and no text stands twice.
 *
 * A pane joins with a line here, its rows in a file of `rows/`, and its component in `PANES` of
 * `settings/panes/panes.ts`. A row of it is a `SettingRow` with the row's id.
 */
import type { FeatureId } from '../../../shared/settings/features.ts'
import { AI_ROWS } from './rows/ai.ts'
import { BACKUP_ROWS } from './rows/backup.ts'
import { BLOCKS_AND_PROMPTS_ROWS } from './rows/blocksAndPrompts.ts'
import { CHAT_ROWS } from './rows/chat.ts'
import { FEATURE_ROWS } from './rows/features.ts'
import { GENERAL_ROWS } from './rows/general.ts'
import { LIBRARIES_ROWS } from './rows/libraries.ts'
import { PRIVACY_ROWS } from './rows/privacy.ts'
import type { SettingDef } from './rows/settingDef.ts'

export const SETTINGS_GROUPS = [
  { id: 'everyday', label: 'Everyday' },
  { id: 'connections', label: 'Connections' },
  { id: 'data', label: 'Your data' },
] as const

interface PaneDef {
  id: string
  label: string
  group: (typeof SETTINGS_GROUPS)[number]['id']
  /** Stands under the pane's heading. */
  intro: string
  tabs?: readonly SettingsTab[]
  rows: readonly SettingDef[]
}

export interface SettingsTab {
  id: string
  label: string
  /** It is there only while this feature is on. */
  requiresFeature?: FeatureId
  /** It takes more room than the others, where the window has it. */
  wide?: true
}

const PANES = [
  {
    id: 'general',
    label: 'General',
    group: 'everyday',
    intro: 'How Brindlewick looks and works day to day.',
    rows: GENERAL_ROWS,
  },
  {
    id: 'features',
    label: 'Features',
    group: 'everyday',
    intro:
      "Show or hide features to keep things simple. Hiding one doesn't delete anything, and nothing here changes what your prompts produce.",
    rows: FEATURE_ROWS,
  },
  {
    id: 'blocks-prompts',
    label: 'Blocks & prompts',
    group: 'everyday',
    intro:
      'Defaults for new blocks and prompts, how blocks are written into a prompt, and the types you can pick from.',
    rows: BLOCKS_AND_PROMPTS_ROWS,
  },
  {
    id: 'chat',
    label: 'Chat',
    group: 'everyday',
    intro: 'Your chats, what every chat starts with, and the web tabs on the Chat screen.',
    tabs: [
      { id: 'chat', label: 'Chats', requiresFeature: 'chat' },
      { id: 'web-tabs', label: 'Web tabs', requiresFeature: 'webTabs' },
    ],
    rows: CHAT_ROWS,
  },
  {
    id: 'ai',
    label: 'AI & connected apps',
    group: 'connections',
    intro:
      "You don't need this to use Brindlewick. Use it to set up AI assist (with the local model or your own AI key), the Chrome extension, or an AI agent.",
    tabs: [
      { id: 'providers', label: 'AI providers' },
      { id: 'instructions', label: 'AI instructions', wide: true },
      { id: 'connected-apps', label: 'Connected apps' },
    ],
    rows: AI_ROWS,
  },
  {
    id: 'libraries',
    label: 'Libraries & sharing',
    group: 'connections',
    intro:
      "You don't need this to use Brindlewick. Use it to share with a team or use Brindlewick on a second computer.",
    rows: LIBRARIES_ROWS,
  },
  {
    id: 'privacy',
    label: 'Privacy & security',
    group: 'data',
    intro: 'Lock Brindlewick with a password, and choose what it keeps about how you use it.',
    rows: PRIVACY_ROWS,
  },
  {
    id: 'backup',
    label: 'Backup & data',
    group: 'data',
    intro: 'Keep a copy of your work, move it to another computer, or bring it back.',
    rows: BACKUP_ROWS,
  },
] as const satisfies readonly PaneDef[]

export type PaneId = (typeof PANES)[number]['id']
export type SettingId = (typeof PANES)[number]['rows'][number]['id']

export interface SettingsPane extends PaneDef {
  id: PaneId
  rows: readonly (SettingDef & { id: SettingId })[]
}

export const SETTINGS_PANES: readonly SettingsPane[] = PANES
