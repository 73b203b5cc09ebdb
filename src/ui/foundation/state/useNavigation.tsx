import {
  createContext,
  type ReactNode,
  type RefObject,
  use,
  useImperativeHandle,
  useRef,
  useState,
} from 'react'
import { dropHiddenScreens, FIRST_PLACE, placeAfter, placeBefore } from './screenHistory.ts'
import {
  ITEM_SCREENS,
  type ItemKind,
  type OpenRequest,
  type ScreenHandle,
  type ScreenId,
  type ScreenRequests,
} from './screens.ts'
import { useAppData } from './useAppData.tsx'
import { useAppFilters } from './useAppFilters.tsx'
import { useRequired } from './useRequired.ts'
import { useSettings } from './useSettings.tsx'

/** What a search result opens. */
export type SearchTarget =
  | { kind: ItemKind | 'folder'; id: string }
  | { kind: 'tag'; tag: string }
  | { kind: 'archived'; name: string }

interface Navigation {
  screen: ScreenId
  canGoBack: boolean
  /** Goes to a screen, unless the current one holds unsaved work that the person wants to keep. */
  handleNavigate(next: ScreenId): void
  handleBack(): void
  /** Does something that leaves the current screen, once its unsaved work is settled. */
  guardCurrentScreen(proceed: () => void): void
  /**
   * Goes to a screen without asking: for a screen that has settled its own edits. Asking for
   * the current screen again, with a request, opens that item in it.
   */
  goToScreen<Id extends ScreenId>(next: Id, request?: ScreenRequests[Id]): void
  /** Only for the kinds that `canOpenItem` allows. */
  openItem(kind: ItemKind, id: string, mode?: OpenRequest['mode']): void
  openSearchTarget(target: SearchTarget): Promise<void>
}

const NavigationContext = createContext<Navigation | null>(null)

export function useNavigation(): Navigation {
  return useRequired(NavigationContext, 'useNavigation', 'NavigationProvider')
}

const RequestContext = createContext<ScreenRequests[ScreenId]>(undefined)
const HandleContext = createContext<RefObject<ScreenHandle | null> | null>(null)

/** Where the current screen's handle is, for the shortcuts. */
export function useHandleSlot(): RefObject<ScreenHandle | null> {
  return useRequired(HandleContext, 'useHandleSlot', 'NavigationProvider')
}

/**
 * What this screen was opened for. Each request is an object of its own: one that differs
 * from the last is to be acted on, also when it names the same item again.
 */
export function useScreenRequest<Id extends ScreenId>(_screen: Id): ScreenRequests[Id] | undefined {
  return use(RequestContext) as ScreenRequests[Id] | undefined
}

/** Offers the screen's operations to the frame for as long as the screen is shown. */
export function useScreenHandle(handle: ScreenHandle) {
  useImperativeHandle(useHandleSlot(), () => handle)
}

export function NavigationProvider({ children }: { children: ReactNode }) {
  const data = useAppData()
  const { clearAppFilters, changeFilters } = useAppFilters()
  const { settings, loading } = useSettings()
  const [place, setPlace] = useState(FIRST_PLACE)
  const handle = useRef<ScreenHandle>(null)

  const visiblePlace = loading ? place : dropHiddenScreens(place, settings.features)
  if (visiblePlace !== place) setPlace(visiblePlace)
  const { screen, history, request } = visiblePlace

  function guardCurrentScreen(proceed: () => void) {
    if (handle.current?.guardNavigation) handle.current.guardNavigation(proceed)
    else proceed()
  }

  function goToScreen<Id extends ScreenId>(next: Id, request?: ScreenRequests[Id]) {
    setPlace((held) => placeAfter(held, next, request))
  }

  function handleNavigate(next: ScreenId) {
    if (next !== screen) guardCurrentScreen(() => goToScreen(next))
  }

  function handleBack() {
    const previous = history.at(-1)
    if (previous === screen) setPlace(placeBefore)
    else if (previous) guardCurrentScreen(() => setPlace(placeBefore))
  }

  const openItem: Navigation['openItem'] = (kind, id, mode = 'preview') => {
    const itsScreen = ITEM_SCREENS[kind]
    if (itsScreen) goToScreen(itsScreen, { id, mode })
  }

  const lists = { block: data.blocks, prompt: data.prompts, variable: data.variables }
  const reloads = {
    block: data.reloadBlocks,
    prompt: data.reloadPrompts,
    variable: data.reloadVariables,
  }
  async function openSearchTarget(target: SearchTarget) {
    switch (target.kind) {
      case 'block':
      case 'prompt':
      case 'variable':
        // The search may know an item that the list doesn't show yet.
        if (!lists[target.kind].some(({ id }) => id === target.id)) {
          await reloads[target.kind]().catch(() => {})
        }
        return openItem(target.kind, target.id)
      case 'folder':
        clearAppFilters()
        changeFilters({ activeFolderId: target.id })
        return goToScreen('explorer')
      case 'tag':
        clearAppFilters()
        changeFilters({ activeTags: new Set([target.tag]) })
        return goToScreen('explorer')
      case 'archived':
        changeFilters({ favoriteOnly: false, minRating: null })
        return goToScreen('archive', { search: target.name })
    }
  }

  return (
    <NavigationContext
      value={{
        screen,
        canGoBack: history.length > 0,
        handleNavigate,
        handleBack,
        guardCurrentScreen,
        goToScreen,
        openItem,
        openSearchTarget,
      }}
    >
      <RequestContext value={request}>
        <HandleContext value={handle}>{children}</HandleContext>
      </RequestContext>
    </NavigationContext>
  )
}
