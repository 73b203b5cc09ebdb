import { useEffect, useEffectEvent } from 'react'

/** The lists may be half a minute old, but a form begins with what is stored now. */
export function useReadAfresh(reload: (() => Promise<unknown>) | null) {
  const read = useEffectEvent(() => reload?.().catch(() => {}))
  useEffect(() => {
    read()
  }, [])
}
