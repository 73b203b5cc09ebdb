import { createContext, use, useEffect, useState } from 'react'
import type { Kept } from './screenHistory.ts'

/** Where the parts of a screen keep how the person leaves it; null above all screens. */
export const KeptHere = createContext<Kept | null>(null)

/** What is noted here is there again when the person comes back to the screen, and only then. */
export function useKept(): Kept {
  const [forgotten] = useState<Kept>(() => new Map())
  return use(KeptHere) ?? forgotten
}

/** Like `useState`, but whoever comes back finds the value as they left it. */
export function useKeptState<Value>(name: string, first: () => Value) {
  const kept = useKept()
  const read = () => ({ kept, value: kept.has(name) ? (kept.get(name) as Value) : first() })
  const [held, setHeld] = useState(read)
  const current = held.kept === kept ? held : read()
  if (current !== held) setHeld(current)
  const { value } = current
  useEffect(() => {
    kept.set(name, value)
  }, [kept, name, value])
  function set(value: Value) {
    // At once, for whoever takes along what is kept.
    kept.set(name, value)
    setHeld({ kept, value })
  }
  return [value, set] as const
}
