import { useEffect, useEffectEvent, useState } from 'react'
import type { DeepLinkTarget } from '../../bridge/types.ts'
import { useNavigation } from '../foundation/state/useNavigation.tsx'

/** Opens what a link from outside names, as soon as the library is there to be seen. */
export function useDeepLinks(isOpen: boolean) {
  const { openSearchTarget } = useNavigation()
  const [link, setLink] = useState<DeepLinkTarget | null>(null)
  const follow = useEffectEvent((target: DeepLinkTarget) => {
    setLink(null)
    // An outside agent may link to what it has only just made: the list is asked for first.
    openSearchTarget(target)
  })

  useEffect(() => window.brindleWick?.onDeepLink(setLink), [])
  useEffect(() => {
    if (link && isOpen) follow(link)
  }, [link, isOpen])
}
