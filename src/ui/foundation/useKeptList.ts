import { useEffect, useEffectEvent, useState } from 'react'

const NOTHING: readonly never[] = []

/**
 * A list that is asked for while it is wanted, and again with each renewal. It stays until the next
 * one is there: where that fails, only what is new is missing. Null: not there yet.
 */
export function useKeptList<Item>(
  ask: () => Promise<readonly Item[]>,
  isWanted: boolean,
  renewal: unknown,
): readonly Item[] | null {
  const [held, setHeld] = useState<readonly Item[] | null>(null)
  const askNow = useEffectEvent(ask)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the list is as old as what it belongs to
  useEffect(() => {
    if (!isWanted) return
    let isCurrent = true
    askNow().then(
      (list) => isCurrent && setHeld(list),
      () => isCurrent && setHeld((last) => last ?? NOTHING),
    )
    return () => {
      isCurrent = false
    }
  }, [isWanted, renewal])
  return isWanted ? held : NOTHING
}
