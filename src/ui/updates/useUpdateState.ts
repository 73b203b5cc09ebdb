import { useEffect, useState } from 'react'
import type { UpdateState } from '../../bridge/types.ts'

export interface Updates {
  state: UpdateState
  check(): Promise<void>
  download(): Promise<void>
  /** Closes the application, installs the new version and opens it. */
  install(): Promise<void>
}

/** How far the application is with updating itself; "off" where it can't. */
export function useUpdateState(): Updates {
  const updates = window.brindleWick?.updates
  const [state, setState] = useState<UpdateState>({ status: 'off' })

  useEffect(() => {
    if (!updates) return
    let isCurrent = true
    updates.getState().then((first) => isCurrent && setState(first))
    const stop = updates.onState(setState)
    return () => {
      isCurrent = false
      stop()
    }
  }, [updates])

  return {
    state,
    async check() {
      if (updates) setState(await updates.check())
    },
    async download() {
      if (updates) setState(await updates.download())
    },
    async install() {
      await updates?.install()
    },
  }
}
