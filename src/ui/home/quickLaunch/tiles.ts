/*
 * Says for each Quick Launch tile what it is called, which icon it has and what a click on it
 * opens. start gets the navigation from its caller, since a hook can't be called from a plain
 * table, and goes to a screen with a create value that says what to begin. isTileAvailable tells
 * from the feature switches whether a tile can be offered.
 */
import { BookOpen, Boxes, FolderPlus, MessageSquare, Variable } from 'lucide-react'
import type { QuickLaunchTileId } from '../../../shared/home/quickLaunch.ts'
import {
  type FeatureId,
  type FeatureSwitches,
  isFeatureOn,
} from '../../../shared/settings/features.ts'
import type { Icon } from '../../foundation/Icon.ts'
import type { useNavigation } from '../../foundation/state/useNavigation.tsx'
import { getPromptKindIcon } from '../../library/entries/itemIcons.ts'

interface Tile {
  label: string
  icon: Icon
  /** It is there while this feature is on. */
  feature?: FeatureId
  start: (navigation: ReturnType<typeof useNavigation>) => void
}

/**
 * The Record type demands an entry for each QuickLaunchTileId, so a lookup by id needs no check.
 * The order here doesn't reach the widget, which follows the order of the layout's tiles.
 */
export const TILES: Readonly<Record<QuickLaunchTileId, Tile>> = {
  block: {
    label: 'New Block',
    icon: Boxes,
    start: ({ goToScreen }) => goToScreen('blocks', { create: true }),
  },
  dynamicPrompt: {
    label: 'New Dynamic Prompt',
    icon: getPromptKindIcon({ saveMode: 'dynamic', format: 'standard' }),
    start: ({ goToScreen }) => goToScreen('canvas', { create: 'prompt' }),
  },
  staticPrompt: {
    label: 'New Static Prompt',
    icon: getPromptKindIcon({ saveMode: 'static', format: 'standard' }),
    start: ({ goToScreen }) => goToScreen('prompts', { create: true }),
  },
  chat: {
    label: 'New Chat',
    icon: MessageSquare,
    feature: 'chat',
    start: ({ goToScreen }) => goToScreen('chat', { create: true }),
  },
  document: {
    label: 'New Document',
    icon: getPromptKindIcon({ saveMode: 'static', format: 'markdown' }),
    feature: 'markdownEditor',
    start: ({ goToScreen }) => goToScreen('document', { create: 'document' }),
  },
  promptSet: {
    label: 'New Prompt Set',
    icon: getPromptKindIcon({ saveMode: 'dynamic', format: 'set' }),
    start: ({ goToScreen }) => goToScreen('canvas', { create: 'set' }),
  },
  folder: {
    label: 'New Folder',
    icon: FolderPlus,
    start: ({ goToScreen }) => goToScreen('explorer', { create: true }),
  },
  variable: {
    label: 'New Variable',
    icon: Variable,
    feature: 'variables',
    start: ({ goToScreen }) => goToScreen('variables', { create: true }),
  },
  skill: {
    label: 'New Skill',
    icon: BookOpen,
    // Shares its screen with New Document and differs in the create value. It names no feature, so
    // it stays available while markdownEditor is off.
    start: ({ goToScreen }) => goToScreen('document', { create: 'skill' }),
  },
}

export function isTileAvailable(id: QuickLaunchTileId, features: FeatureSwitches): boolean {
  const { feature } = TILES[id]
  return feature === undefined || isFeatureOn(features, feature)
}
