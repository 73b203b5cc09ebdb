import {
  createContext,
  type RefObject,
  use,
  useLayoutEffect,
  useRef,
  useSyncExternalStore,
} from 'react'
import type { ScreenPlace } from './screenHistory.ts'
import type { ScreenHandle, ScreenId, ScreenRequests } from './screens.ts'
import { guardScreen, hasUnsavedForm, onUnsavedForms } from './unsavedForms.ts'
import { useRequired } from './useRequired.ts'

/** Names the screen that a component belongs to; null above all screens. */
export const ThisScreen = createContext<ScreenId | null>(null)
export const CurrentPlace = createContext<ScreenPlace | null>(null)

export function useThisScreen(): ScreenId | null {
  return use(ThisScreen)
}

/**
 * What this screen was opened for; nothing while another one is current. A request that
 * differs from the last is to be acted on, also when it names the same item again.
 */
export function useScreenRequest<Id extends ScreenId>(id: Id): ScreenRequests[Id] | undefined {
  const { screen, request } = useRequired(CurrentPlace, 'useScreenRequest', 'NavigationProvider')
  return screen === id ? (request as ScreenRequests[Id]) : undefined
}

/** For what replaces something in this screen: it waits until all text in it is settled. */
export function useScreenGuard(): (proceed: () => void) => void {
  const screen = useThisScreen()
  return (proceed) => guardScreen(screen, proceed)
}

/**
 * Whether this screen holds text that isn't saved yet: what it is about has to stay. Who only
 * sometimes needs to know isn't drawn again for it at other times.
 */
export function useIsWriting(matters = true): boolean {
  const screen = useThisScreen()
  return useSyncExternalStore(onUnsavedForms, () => matters && hasUnsavedForm(screen))
}

interface Offer {
  screen: ScreenId | null
  handle: RefObject<ScreenHandle>
}
const offers = new Set<Offer>()

/** Answers the keyboard shortcuts while this screen is current, for as long as the caller is shown. */
export function useScreenHandle(handle: ScreenHandle) {
  const screen = useThisScreen()
  const latest = useRef(handle)
  useLayoutEffect(() => {
    latest.current = handle
  })
  useLayoutEffect(() => {
    const offer = { screen, handle: latest }
    offers.add(offer)
    return () => {
      offers.delete(offer)
    }
  }, [screen])
}

/** Where several parts of a screen would answer, the one that came last does. False: none would. */
export function callScreen(screen: ScreenId, action: keyof ScreenHandle): boolean {
  const offer = [...offers].findLast((it) => it.screen === screen && it.handle.current[action])
  offer?.handle.current[action]?.()
  return offer !== undefined
}
