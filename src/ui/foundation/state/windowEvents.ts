import { useEffect, useEffectEvent } from 'react'

/** Settings sends it after deleting every chat. */
export const CHATS_DELETED_EVENT = 'brindlewick:chats-deleted'
/** Settings sends it after signing the person out of every site and deleting the web history. */
export const WEB_DATA_CLEARED_EVENT = 'brindlewick:web-data-cleared'
/** Sent after pages were removed from the web history. */
export const WEB_HISTORY_CHANGED_EVENT = 'brindlewick:web-history-changed'

const LIBRARY_REFRESHED_EVENT = 'brindlewick:library-refreshed'

/** Others may have changed the library: what its lists don't hold is to be read again, too. */
export function tellLibraryRefreshed() {
  window.dispatchEvent(new Event(LIBRARY_REFRESHED_EVENT))
}

/** After a file or backup took the place of the personal library: chats and web history are gone. */
export function tellLibraryReplaced() {
  for (const type of [CHATS_DELETED_EVENT, WEB_HISTORY_CHANGED_EVENT]) {
    window.dispatchEvent(new Event(type))
  }
}

/** Calls back each time the person comes back to the window. */
export function useWindowFocus(onFocus: () => unknown) {
  useWindowEvent('focus', onFocus)
}

/** Calls back whenever others may have changed the library, as while the person was away. */
export function useLibraryRefreshed(onRefreshed: () => unknown) {
  useWindowEvent(LIBRARY_REFRESHED_EVENT, onRefreshed)
}

/** Calls back when settings have arrived from another of the person's computers. */
export function useSettingsSynced(onSynced: () => unknown) {
  const answer = useEffectEvent(onSynced)
  useEffect(() => window.brindleWick?.onSettingsSynced(() => answer()), [])
}

function useWindowEvent(type: string, onEvent: () => unknown) {
  const answer = useEffectEvent(onEvent)
  useEffect(() => {
    const listener = () => answer()
    window.addEventListener(type, listener)
    return () => window.removeEventListener(type, listener)
  }, [type])
}
