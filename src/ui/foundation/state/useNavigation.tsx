import { createContext, type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import type { Prompt } from '../../../shared/items.ts'
import { isFeatureOn } from '../../../shared/settings/features.ts'
import { promptKindLabelId } from '../../../shared/text/categories.ts'
import type { SettingsTarget } from '../settings/settingsTarget.ts'
import { type AppFilters, NO_FILTERS } from './appFilters.ts'
import { dropHiddenScreens, FIRST_PLACE, placeAfter, placeBefore } from './screenHistory.ts'
import {
  ITEM_SCREENS,
  type ItemKind,
  type OpenRequest,
  type Screen,
  type ScreenId,
  type ScreenRequests,
} from './screens.ts'
import { guardScreen, hasUnsavedForm } from './unsavedForms.ts'
import { useReloads } from './useAppData.tsx'
import { useAppFilters } from './useAppFilters.tsx'
import { useRequired } from './useRequired.ts'
import { CurrentPlace, callScreen } from './useScreen.ts'
import { useSettings } from './useSettings.tsx'

interface ItemTarget {
  kind: ItemKind
  id: string
}

/** What a search result opens. */
export type SearchTarget =
  | ItemTarget
  | { kind: 'folder'; id: string }
  | { kind: 'tag'; tag: string }
  | { kind: 'archived' | 'deleted'; name: string }

interface Navigation {
  /** Those that the person can see, in their order. */
  screens: readonly Screen[]
  /** The current one. */
  screen: ScreenId
  canGoBack: boolean
  /** Goes to a screen, unless the current one holds unsaved work that the person wants to keep. */
  handleNavigate(next: ScreenId): void
  handleBack(): void
  /** Does something that leaves the current screen, once the work that it takes away is settled. */
  guardCurrentScreen(proceed: () => void): void
  /**
   * Goes to a screen without asking: for a screen that has settled its own edits. Asking for
   * the current screen again, with a request, opens that item in it.
   */
  goToScreen<Id extends ScreenId>(next: Id, request?: ScreenRequests[Id]): void
  /** The same for an item. */
  openItem(kind: ItemKind, id: string, mode?: OpenRequest['mode']): void
  /** Opens a prompt where its kind is edited. Without asking, too. */
  openPromptForEdit(prompt: Prompt): void
  /** Leads to a row of Settings, once the current screen has settled its edits. */
  openSettings(target: SettingsTarget): void
  /** Asks about unsaved work before it goes there. */
  openSearchTarget(target: SearchTarget): Promise<void>
  /** Lists everything with this tag, or the like, whatever was chosen before. Without asking. */
  listAll(chosen: Partial<AppFilters>): void
}

const NavigationContext = createContext<Navigation | null>(null)

export function useNavigation(): Navigation {
  return useRequired(NavigationContext, 'useNavigation', 'NavigationProvider')
}

interface NavigationProviderProps {
  /** All that there are, in the order in which the sidebar links to them. */
  screens: readonly Screen[]
  children: ReactNode
}

export function NavigationProvider({ screens, children }: NavigationProviderProps) {
  const { latestLists, reloadBlocks, reloadPrompts, reloadVariables } = useReloads()
  const { filters, changeFilters, selectFolder } = useAppFilters()
  const { settings, loading } = useSettings()
  const [place, setPlace] = useState(FIRST_PLACE)

  // Another computer may switch off a feature while the person writes here: that stays until it is settled.
  const visibleScreens = screens.filter(
    ({ id, feature }) => !feature || isFeatureOn(settings.features, feature) || hasUnsavedForm(id),
  )
  const isVisible = (id: ScreenId) => visibleScreens.some((screen) => screen.id === id)
  const visiblePlace = loading ? place : dropHiddenScreens(place, isVisible)
  if (visiblePlace !== place) setPlace(visiblePlace)
  const { screen, history } = visiblePlace

  // Where the person is by the time that something slow wants to go on.
  const currentScreen = useRef(screen)
  useLayoutEffect(() => {
    currentScreen.current = screen
  })

  const staysMounted = (id: ScreenId) =>
    screens.some((screen) => screen.id === id && screen.staysMounted)

  function guardCurrentScreen(proceed: () => void) {
    const id = currentScreen.current
    if (staysMounted(id)) proceed()
    else guardScreen(id, proceed)
  }

  function goToScreen<Id extends ScreenId>(next: Id, request?: ScreenRequests[Id]) {
    const go = () => setPlace((held) => placeAfter(held, next, request))
    // It may hold text in the place of what it is to show.
    if (request && staysMounted(next)) guardScreen(next, go)
    else go()
  }

  function handleNavigate(next: ScreenId) {
    if (next !== screen) guardCurrentScreen(() => goToScreen(next))
  }

  function handleBack() {
    if (callScreen(screen, 'stepBack')) return
    const previous = history.at(-1)
    if (!previous) return
    const goBack = () => {
      if (previous.filters) {
        changeFilters(previous.filters)
        selectFolder(previous.filters.activeFolderId) // it may have gone since
      }
      setPlace(placeBefore)
    }
    if (previous.screen === screen) goBack()
    else guardCurrentScreen(goBack)
  }

  const openItem: Navigation['openItem'] = (kind, id, mode = 'preview') =>
    goToScreen(ITEM_SCREENS[kind], { id, mode })

  function openPromptForEdit(prompt: Prompt) {
    const { id, format, saveMode, promptType } = prompt
    // A damaged text can't be edited, only restored.
    if (prompt.unreadable) return openItem('prompt', id)
    switch (promptKindLabelId(format, saveMode, promptType)) {
      case 'dynamic':
      case 'dynamicSkill':
      case 'set':
        return goToScreen('canvas', { prompt })
      case 'static':
        return openItem('prompt', id, 'edit')
      case 'markdown':
        // Without their editor, documents can only be read.
        if (!isFeatureOn(settings.features, 'markdownEditor')) return openItem('prompt', id)
    }
    goToScreen('document', { prompt })
  }

  const reloads = { block: reloadBlocks, prompt: reloadPrompts, variable: reloadVariables }
  function isListed({ kind, id }: ItemTarget) {
    const { blocks, prompts, variables } = latestLists()
    return { block: blocks, prompt: prompts, variable: variables }[kind].some(
      (item) => item.id === id,
    )
  }
  const lastTarget = useRef<SearchTarget>(null)
  async function openSearchTarget(target: SearchTarget) {
    lastTarget.current = target
    // The search may know an item that the list doesn't show yet.
    if (isItem(target) && !isListed(target)) {
      await reloads[target.kind]().catch(() => {})
    }
    // The person may have opened another one meanwhile.
    if (lastTarget.current === target) guardCurrentScreen(() => show(target))
  }

  function listAll(chosen: Partial<AppFilters>) {
    changeFilters({ ...NO_FILTERS, ...chosen })
    setPlace((held) => {
      const place = placeAfter(held, 'explorer', undefined, true)
      const left = place.history.at(-1)
      if (left) left.filters = filters // for "Back"
      return place
    })
  }

  function show(target: SearchTarget) {
    if (isItem(target)) return openItem(target.kind, target.id)
    switch (target.kind) {
      case 'folder':
        return listAll({ activeFolderId: target.id })
      case 'tag':
        return listAll({ activeTags: new Set([target.tag]) })
      case 'archived':
      case 'deleted':
        changeFilters({ favoriteOnly: false, minRating: null })
        return goToScreen('archive', { search: target.name, tab: target.kind })
    }
  }

  return (
    <NavigationContext
      value={{
        screens: visibleScreens,
        screen,
        canGoBack: history.length > 0,
        handleNavigate,
        handleBack,
        guardCurrentScreen,
        goToScreen,
        openItem,
        openPromptForEdit,
        openSettings: (target) => guardCurrentScreen(() => goToScreen('settings', { ...target })),
        openSearchTarget,
        listAll,
      }}
    >
      <CurrentPlace value={visiblePlace}>{children}</CurrentPlace>
    </NavigationContext>
  )
}

function isItem(target: SearchTarget): target is ItemTarget {
  return target.kind === 'block' || target.kind === 'prompt' || target.kind === 'variable'
}
