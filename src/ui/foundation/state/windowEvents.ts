import { useEffect, useEffectEvent } from 'react'

/** Settings sends it after deleting every chat. */
export const CHATS_DELETED_EVENT = 'brindlewick:chats-deleted'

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
