import type { AppFilters } from './appFilters.ts'
import type { ScreenId, ScreenRequests } from './screens.ts'

/** One opening of a screen. */
export interface Visit {
  screen: ScreenId
  /** How the person leaves it, for when they come back (`useKept`); each new opening starts without. */
  kept: Kept
  /** The sidebar's filters, where others have replaced them on the way from here. */
  filters?: AppFilters
}
export type Kept = Map<string, unknown>

/** Where the person is, where they came from, and what the current screen was opened for. */
export interface ScreenPlace extends Visit {
  /** What there is to go back to, the most recent last. */
  history: readonly Visit[]
  request: ScreenRequests[ScreenId]
}

export const FIRST_PLACE: ScreenPlace = { ...newVisit('home'), history: [], request: undefined }

/** Without the item that it was opened for it has nothing to show: nobody goes back to it. */
const FORM_SCREEN: ScreenId = 'document'

/**
 * Asking for the current screen only hands it the new request. `isOtherList`: it is to show something
 * else than the list that the person came from, to which they can still go back.
 */
export function placeAfter(
  place: ScreenPlace,
  next: ScreenId,
  request?: ScreenRequests[ScreenId],
  isOtherList = false,
): ScreenPlace {
  const { screen, kept, history } = place
  if (screen === next) return { ...place, request }
  const previous = history.at(-1)
  const isSameList = previous?.screen === next && !isOtherList
  const visit = isSameList && isAboutOpenItem(place, request) ? previous : newVisit(next)
  if (screen !== FORM_SCREEN) return { ...visit, history: [...history, { screen, kept }], request }
  return { ...visit, history: isSameList ? history.slice(0, -1) : history, request }
}

/** Whoever leaves an item for the list from which they opened it is back in that list. */
function isAboutOpenItem({ request: opened }: ScreenPlace, wanted: ScreenPlace['request']) {
  if (!opened || !('prompt' in opened)) return false
  return !wanted || ('id' in wanted && wanted.id === opened.prompt.id)
}

/** There is no way forward again: the screen that is left doesn't join the history. */
export function placeBefore(place: ScreenPlace): ScreenPlace {
  const previous = place.history.at(-1)
  if (!previous) return place
  return { ...previous, history: place.history.slice(0, -1), request: undefined }
}

/** Leaves screens whose feature was switched off, also behind; the very same place when there is none. */
export function dropHiddenScreens(
  place: ScreenPlace,
  isVisible: (screen: ScreenId) => boolean,
): ScreenPlace {
  const history = place.history.filter(({ screen }) => isVisible(screen))
  if (!isVisible(place.screen)) {
    return { ...newVisit(isVisible('home') ? 'home' : 'prompts'), history, request: undefined }
  }
  return history.length < place.history.length ? { ...place, history } : place
}

function newVisit(screen: ScreenId): Visit {
  return { screen, kept: new Map() }
}
