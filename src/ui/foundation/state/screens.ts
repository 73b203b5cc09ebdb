/**
 * What the application's frame and its screens agree on.
 *
 * A screen is a component without props in a folder of its own. It joins with a row in
 * `shell/screenList.ts`, and a line in `shell/laterScreens.ts` and in `ScreenRequests`. It exists
 * only while it is the current one, unless its row lets it stay, and fills the main area: a
 * `ScreenHeader`, then its panes.
 * What it needs comes from hooks, and its panes use the same ones:
 *
 * - `useNavigation()`: ways to other screens and their items.
 * - `useAppFilters()`: the folder, library, tags and ratings that the sidebar chose.
 * - `useScreenRequest('blocks')`: what it was opened for.
 * - `useScreenHandle({ save, ... })`: its answers to the keyboard shortcuts.
 * - `useLeaveGuard(hasEdits, question)`: for each form whose text could be lost.
 * - `useKeptState('tab', …)`, `KeptScroller`: what is as it was left when the person comes "Back".
 * - `useAppData()`, `useLibraries()`: the library's lists, and who shares them.
 * - `useSettings()`, `useFeature('tags')`: how the person wants it.
 */
import type { LucideIcon } from 'lucide-react'
import type { ComponentType } from 'react'
import type { Block, Prompt } from '../../../shared/items.ts'
import type { FeatureId } from '../../../shared/settings/features.ts'
import type { ShortcutId } from '../../../shared/settings/shortcuts.ts'
import type { SettingsTarget } from '../settings/settingsTarget.ts'

/** What each screen can be opened for, besides being shown. Each request is an object of its own. */
export interface ScreenRequests {
  home: undefined
  blocks: OpenRequest | CreateRequest
  /** To edit a prompt, or to begin a new one, be it with blocks code. */
  canvas: { prompt: Prompt } | CodeRequest | { create: 'prompt' | 'skill' | 'set' }
  explorer: CreateRequest // a folder
  archive: { search: string; tab: 'archived' | 'deleted' }
  prompts: OpenRequest | CreateRequest // a static prompt
  document: { prompt: Prompt } | { create: 'document' | 'skill' }
  variables: OpenRequest | CreateRequest | { create: NewVariable }
  /** A chat, or a new one, with a skill to follow. */
  chat: { id: string } | { create: true; skillId?: string }
  settings: SettingsTarget
  help: undefined
}

export type ScreenId = keyof ScreenRequests

/** A screen with what it is opened for. */
export type ScreenTarget = {
  [Id in ScreenId]: { screen: Id; request: ScreenRequests[Id] }
}[ScreenId]

/** Asks a screen to show one of its items. */
export interface OpenRequest {
  id: string
  mode: 'preview' | 'edit'
}

interface CodeRequest {
  code: string
  /** Those that it names, as far as they are there. */
  blocks: readonly Block[]
}

/** Asks a screen for the form of a new item. */
interface CreateRequest {
  create: true
}

/** A variable that a text uses, but its library doesn't have. */
export interface NewVariable {
  name: string
  libraryId: string
}

export type ItemKind = 'block' | 'prompt' | 'variable'

/** The screen that shows the items of a kind. */
export const ITEM_SCREENS = { block: 'blocks', prompt: 'prompts', variable: 'variables' } as const

export function itemTarget(
  kind: ItemKind,
  id: string,
  mode: OpenRequest['mode'] = 'preview',
): ScreenTarget {
  return { screen: ITEM_SCREENS[kind], request: { id, mode } }
}

export interface Screen {
  id: ScreenId
  title: string
  icon: LucideIcon
  /** Where in the sidebar its link stands. */
  place?: 'top' | 'bottom'
  /** It has no link, and counts as a part of this screen. */
  partOf?: ScreenId
  /** Leads to it from anywhere. */
  shortcut?: ShortcutId
  /** The screen is there while this feature is on. */
  feature?: FeatureId
  /** Once opened it stays mounted, hidden and inert while another screen is the current one. */
  staysMounted?: true
  /** Called when it is first opened. */
  load: () => Promise<ComponentType>
}

/** What a screen, or a pane in it, does for the keyboard shortcuts. */
export interface ScreenHandle {
  createNew?(): void
  save?(): void
  cancelEdit?(): void
  deleteCurrent?(): void
  copyCurrent?(): void
  undo?(): void
  redo?(): void
  /** For "Back": a step within the screen, while there is one. */
  stepBack?: (() => void) | undefined
}

/** The id of a screen's search field, which the "Find" shortcut focuses. */
export const FOCUS_SEARCH_INPUT_ID = 'app-search-input'
