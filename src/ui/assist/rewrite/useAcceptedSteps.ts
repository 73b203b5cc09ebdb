import { useLayoutEffect, useRef } from 'react'
import type { AcceptedAiRun } from '../../../shared/ai/runs.ts'

interface AcceptedStep {
  run: AcceptedAiRun
  before: string
  /** Null until the editor has told what it made of the suggestion. */
  after: string | null
}

/**
 * Follows whether accepted suggestions are still in the text: an undo takes them back, and a redo
 * brings them again. Gives what to call when one is accepted.
 */
export function useAcceptedSteps(text: string, onChange: (last: AcceptedAiRun | null) => void) {
  const steps = useRef<AcceptedStep[]>([])
  const inForce = useRef(0)

  function settle(count: number) {
    if (count === inForce.current) return
    inForce.current = count
    onChange(steps.current[count - 1]?.run ?? null)
  }
  // Before the next key, which may save the text.
  // biome-ignore lint/correctness/useExhaustiveDependencies: with each new text
  useLayoutEffect(() => {
    const last = steps.current.at(-1)
    if (last?.after === null) last.after = text
    const undone = steps.current.findIndex(({ before }) => before === text)
    const redone = steps.current.findLastIndex(({ after }) => after === text)
    if (redone >= 0) settle(redone + 1)
    else if (undone >= 0) settle(undone)
  }, [text])

  return (run: AcceptedAiRun) => {
    steps.current = [...steps.current.slice(0, inForce.current), { run, before: text, after: null }]
    settle(steps.current.length)
  }
}
