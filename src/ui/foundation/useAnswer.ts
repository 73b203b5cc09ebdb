import { useEffect, useEffectEvent, useState } from 'react'
import { problemSentence } from './api/problemSentence.ts'
import { isSameList } from './isSameList.ts'

interface Answered<Answer> {
  inputs: readonly unknown[]
  answer?: Answer
  problem: string
}

/**
 * Asks for what belongs to these inputs, again whenever one of them changes. What it gives
 * always belongs to the inputs of this very call: a late answer to an older question is
 * dropped, and the old answer is gone as soon as the question is a new one.
 */
export function useAnswer<Answer>(
  /** Null while there is nothing to ask. */
  ask: (() => Promise<Answer>) | null,
  inputs: readonly unknown[],
  /** The problem where the back end has no sentence of its own. */
  otherwise?: string,
) {
  const [answered, setAnswered] = useState<Answered<Answer> | null>(null)
  const [round, setRound] = useState(0)
  const askNow = useEffectEvent(() => ask?.())

  // biome-ignore lint/correctness/useExhaustiveDependencies: the caller says what the question depends on
  useEffect(() => {
    let isCurrent = true
    askNow()?.then(
      (answer) => isCurrent && setAnswered({ inputs, answer, problem: '' }),
      (error) => isCurrent && setAnswered({ inputs, problem: problemSentence(error, otherwise) }),
    )
    return () => {
      isCurrent = false
    }
  }, [...inputs, round])

  const current = answered && isSameList(answered.inputs, inputs) ? answered : null
  return {
    answer: current?.answer,
    problem: current?.problem ?? '',
    loading: ask !== null && current === null,
    /** Asks again; the present answer stays until the new one is there. */
    reload: () => setRound((last) => last + 1),
  }
}
