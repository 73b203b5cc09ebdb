import { useEffect, useEffectEvent, useState } from 'react'

const RETRY_MS = 3000

/**
 * Runs a read when it is needed, anew whenever one of its inputs changes, and again some seconds
 * after it fails. Gives whether the last try has failed. The read keeps nothing once `stop` says so.
 */
export function useReadUntilDone(
  isNeeded: boolean,
  read: (stop: AbortSignal) => Promise<void>,
  inputs: readonly unknown[],
): boolean {
  const [failures, setFailures] = useState(0)
  const tryToRead = useEffectEvent(async (stop: AbortSignal) => {
    try {
      await read(stop)
      if (!stop.aborted) setFailures(0)
    } catch {
      if (!stop.aborted) setFailures(failures + 1)
    }
  })

  useEffect(() => {
    if (!isNeeded) return
    const stop = new AbortController()
    const timer = setTimeout(() => tryToRead(stop.signal), failures > 0 ? RETRY_MS : 0)
    return () => {
      clearTimeout(timer)
      stop.abort()
    }
  }, [isNeeded, failures, ...inputs])
  return isNeeded && failures > 0
}
