import { useEffect, useEffectEvent } from 'react'

/** Settings sends it after deleting every chat. */
export const CHATS_DELETED_EVENT = 'brindlewick:chats-deleted'
/** Settings sends it after signing the person out of every site and deleting the web history. */
export const WEB_DATA_CLEARED_EVENT = 'brindlewick:web-data-cleared'
/** Sent after pages were removed from the web history. */
export const WEB_HISTORY_CHANGED_EVENT = 'brindlewick:web-history-changed'

/** After a file or backup took the place of the personal library: chats and web history are gone. */
export function tellLibraryReplaced() {
  for (const type of [CHATS_DELETED_EVENT, WEB_HISTORY_CHANGED_EVENT]) {
    window.dispatchEvent(new Event(type))
  }
}

/** Calls back each time the person comes back to the window. */
export function useWindowFocus(onFocus: () => unknown) {
  const answer = useEffectEvent(onFocus)
  useEffect(() => {
    const listener = () => answer()
    window.addEventListener('focus', listener)
    return () => window.removeEventListener('focus', listener)
  }, [])
}

/** Calls back when settings have arrived from another of the person's computers. */
export function useSettingsSynced(onSynced: () => unknown) {
  const answer = useEffectEvent(onSynced)
  useEffect(() => window.brindleWick?.onSettingsSynced(() => answer()), [])
}
