import { useState } from 'react'
import type { AiInstructionSet } from '../../../../../shared/ai/instructions/instructionSet.ts'
import { useRowRequest } from '../../../../foundation/settings/useRowRequest.ts'
import { useSettings } from '../../../../foundation/state/useSettings.tsx'
import { useLatestCallback } from '../../../../foundation/useLatestCallback.ts'

/** Stores the set with one thing changed, and says so; false when that failed. */
export type SaveInstructions = (
  change: (set: AiInstructionSet) => AiInstructionSet,
  done?: string,
) => Promise<boolean>

/** The same for one that says itself what came of it: it fails like the request. */
export type StoreInstructions = (
  change: (set: AiInstructionSet) => AiInstructionSet,
) => Promise<void>

const NOT_SAVED = 'Could not save the instructions.'

/** The person's instructions as they are stored, and the one way to change them. */
export function useInstructions() {
  const { settings, updateSettings } = useSettings()
  const request = useRowRequest(NOT_SAVED)

  const store: StoreInstructions = async (change) => {
    await updateSettings((latest) => ({ aiInstructions: change(latest.aiInstructions) }))
  }
  const save: SaveInstructions = (change, done) => request.run(() => store(change).then(() => done))
  return { set: settings.aiInstructions, store, save, request }
}

/** For a text with buttons of its own: what is typed in its place, and what came of them. */
export function useTextSave<Stored, Typed>(
  stored: Stored,
  onSave: (next: Stored) => Promise<void>,
) {
  const { run, running, message, say } = useRowRequest(NOT_SAVED)
  /** Stays as it is when another text is stored meanwhile. */
  const [typed, setTyped] = useState<Typed | null>(null)
  const [undo, setUndo] = useState<(() => void) | null>(null)

  const store = (next: Stored, said: string, undo: (() => void) | null = null) =>
    run(async () => {
      await onSave(next)
      setTyped((now) => (now === typed ? null : now))
      setUndo(() => undo)
      return said
    })
  /** What is typed by then comes back with `undo`, and after it what that did `before`. */
  const replace = useLatestCallback((next: Typed | null, before: typeof undo) => {
    setTyped(next)
    say()
    setUndo(() => (typed === null ? before : () => replace(typed, before)))
  })
  const bringBack = () =>
    run(async () => {
      await onSave(stored)
      replace(typed, null)
      return 'Your text is back.'
    })
  return {
    typed,
    isBusy: running,
    message,
    type(next: Typed | null) {
      setTyped(next)
      // A problem stays in sight: it is perhaps just being mended.
      if (message?.kind === 'ok') say()
    },
    cancel: () => replace(null, undo),
    store,
    /** What is typed stays so. */
    storeBeside: (next: Stored, said: string) => run(() => onSave(next).then(() => said)),
    /** Puts the built-in text in the place of the person's own, which `undo` brings back. */
    reset: (builtIn: Stored, said: string) => store(builtIn, said, bringBack),
    undo,
  }
}
