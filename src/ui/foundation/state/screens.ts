/**
 * What the application's frame and its screens agree on.
 *
 * A screen is a component without props in a folder of its own. It joins with a row in
 * `shell/screenList.ts` and its id here. It exists only while it is the current one, and
 * fills the main area: a `ScreenHeader`, then its panes. What it needs comes from hooks:
 *
 * - `useNavigation()`: ways to other screens and their items.
 * - `useAppFilters()`: the folder, library, tags and ratings that the sidebar chose.
 * - `useScreenRequest('blocks')`: what it was opened for.
 * - `useScreenHandle({ guardNavigation, save, ... })`: what it offers to the frame.
 * - `useAppData()`, `useLibraries()`: the library's lists, and who shares them.
 * - `useSettings()`, `useFeature('tags')`: how the person wants it.
 */
import type { LucideIcon } from 'lucide-react'
import type { ComponentType } from 'react'
import {
  type FeatureId,
  type FeatureSwitches,
  isFeatureOn,
} from '../../../shared/settings/features.ts'

/** What each screen can be opened for; `undefined`: only to be shown. */
export interface ScreenRequests {
  home: undefined
  blocks: OpenRequest
  explorer: undefined
  archive: { search: string }
}

export type ScreenId = keyof ScreenRequests

export type ItemKind = 'block' | 'prompt' | 'variable'

/** The screen that shows the items of a kind. Items without one are nowhere offered to be opened. */
export const ITEM_SCREENS: { [Kind in ItemKind]?: 'blocks' } = { block: 'blocks' }

export function canOpenItem(kind: ItemKind): boolean {
  return ITEM_SCREENS[kind] !== undefined
}

/** Asks a screen to show one of its items. */
export interface OpenRequest {
  id: string
  mode: 'preview' | 'edit'
}

export interface Screen {
  id: ScreenId
  title: string
  icon: LucideIcon
  /** Where in the sidebar its link stands. */
  place: 'top' | 'bottom'
  component: ComponentType
}

/** What a screen offers while it is shown: its guard, and its answers to the keyboard shortcuts. */
export interface ScreenHandle {
  /**
   * Called before the screen is left. Calls `proceed` at once when nothing would be lost;
   * else it asks the person, and calls `proceed` only if they choose to leave.
   */
  guardNavigation?(proceed: () => void): void
  createNew?(): void
  save?(): void
  cancelEdit?(): void
  deleteCurrent?(): void
  copyCurrent?(): void
}

const SCREEN_FEATURE_GATE: Partial<Record<ScreenId, FeatureId>> = { home: 'home' }

export function isScreenVisible(screen: ScreenId, features: FeatureSwitches): boolean {
  const feature = SCREEN_FEATURE_GATE[screen]
  return feature === undefined || isFeatureOn(features, feature)
}

/** The id of a screen's search field, which the "Find" shortcut focuses. */
export const FOCUS_SEARCH_INPUT_ID = 'app-search-input'
