import { startTransition, useState } from 'react'
import { readStored, writeStored } from './storedChoices.ts'

/** A choice that this computer remembers, for as long as it is one of those allowed. */
export function useStoredChoice<Choice extends string>(
  storageKey: string,
  allowed: readonly Choice[],
  fallback: Choice,
): [Choice, (choice: Choice) => void] {
  const [held, setHeld] = useState(() => readStored(storageKey, allowed, fallback))
  const choice = allowed.includes(held) ? held : fallback
  // What has gone out of reach doesn't come back by itself.
  if (choice !== held) setHeld(choice)

  function choose(next: Choice) {
    // It may redraw a long list, which mustn't hold up the next click.
    startTransition(() => setHeld(next))
    writeStored(storageKey, next)
  }
  return [choice, choose]
}

const FLAGS = ['true', 'false'] as const

export function useStoredFlag(
  storageKey: string,
  fallback: boolean,
): [boolean, (flag: boolean) => void] {
  const [choice, choose] = useStoredChoice(storageKey, FLAGS, fallback ? 'true' : 'false')
  return [choice === 'true', (flag) => choose(flag ? 'true' : 'false')]
}
