import { useEffect, useEffectEvent, useState } from 'react'
import type { DeepLinkTarget } from '../../bridge/types.ts'
import { useNavigation } from '../foundation/useNavigation.tsx'

/** Opens what a link from outside names, as soon as the library is there to be seen. */
export function useDeepLinks(isOpen: boolean) {
  const { guardCurrentScreen, openBlockById } = useNavigation()
  const [link, setLink] = useState<DeepLinkTarget | null>(null)
  const follow = useEffectEvent(({ kind, id }: DeepLinkTarget) => {
    setLink(null)
    if (kind === 'block') guardCurrentScreen(() => openBlockById(id))
  })

  useEffect(() => window.brindleWick?.onDeepLink(setLink), [])
  useEffect(() => {
    if (link && isOpen) follow(link)
  }, [link, isOpen])
}
