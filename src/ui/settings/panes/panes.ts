import type { ComponentType } from 'react'
import type { PaneId } from '../../foundation/settings/panes.ts'
import { AiPane } from './ai/AiPane.tsx'
import { BackupDataPane } from './backup/BackupDataPane.tsx'
import { BlocksAndPromptsPane } from './blocksAndPrompts/BlocksAndPromptsPane.tsx'
import { ChatPane } from './chat/ChatPane.tsx'
import { FeaturesPane } from './features/FeaturesPane.tsx'
import { GeneralPane } from './general/GeneralPane.tsx'
import { LibrariesPane } from './libraries/LibrariesPane.tsx'
import type { PaneProps } from './paneProps.ts'
import { PrivacyPane } from './privacy/PrivacyPane.tsx'

export const PANES: Record<PaneId, ComponentType<PaneProps>> = {
  general: GeneralPane,
  features: FeaturesPane,
  'blocks-prompts': BlocksAndPromptsPane,
  chat: ChatPane,
  ai: AiPane,
  libraries: LibrariesPane,
  privacy: PrivacyPane,
  backup: BackupDataPane,
}
