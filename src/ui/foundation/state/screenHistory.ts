import type { ScreenId, ScreenRequests } from './screens.ts'

/** Where the person is, where they came from, and what the current screen was opened for. */
export interface ScreenPlace {
  screen: ScreenId
  /** The screens to go back to, the most recent last. */
  history: readonly ScreenId[]
  request: ScreenRequests[ScreenId]
}

export const FIRST_PLACE: ScreenPlace = { screen: 'home', history: [], request: undefined }

/** Without the item that it was opened for it has nothing to show: nobody goes back to it. */
const FORM_SCREEN: ScreenId = 'document'

/** Asking for the current screen only hands it the new request. */
export function placeAfter(
  { screen, history }: ScreenPlace,
  next: ScreenId,
  request?: ScreenRequests[ScreenId],
): ScreenPlace {
  const staysInHistory = screen !== next && screen !== FORM_SCREEN
  return { screen: next, history: staysInHistory ? [...history, screen] : history, request }
}

/** There is no way forward again: the screen that is left doesn't join the history. */
export function placeBefore(place: ScreenPlace): ScreenPlace {
  const previous = place.history.at(-1)
  if (!previous) return place
  return { screen: previous, history: place.history.slice(0, -1), request: undefined }
}

/** Leaves screens whose feature was switched off, also behind; the very same place when there is none. */
export function dropHiddenScreens(
  place: ScreenPlace,
  isVisible: (screen: ScreenId) => boolean,
): ScreenPlace {
  const history = place.history.filter(isVisible)
  if (!isVisible(place.screen)) {
    return { screen: isVisible('home') ? 'home' : 'prompts', history, request: undefined }
  }
  return history.length < place.history.length ? { ...place, history } : place
}
