import { useState } from 'react'
import { useRequest } from '../useRequest.ts'
import { rowMessage } from './RowStatus.tsx'

export type RowRequest = ReturnType<typeof useRowRequest>

/** Runs the requests of a settings row, and keeps what to say of the last one. */
export function useRowRequest(otherwise?: Parameters<typeof useRequest>[0]) {
  const { run, running, problem, setProblem } = useRequest(otherwise)
  const [done, setDone] = useState('')
  return {
    running,
    message: rowMessage(done, problem),
    /** `request` gives what came of it, in a sentence; without one, nothing is said. */
    run(request: () => Promise<string | undefined>, otherwiseNow = otherwise): Promise<boolean> {
      setDone('')
      return run(async () => setDone((await request()) ?? ''), otherwiseNow)
    },
    /** What was said is over, or something is refused unsent. */
    say(problem = '') {
      setDone('')
      setProblem(problem)
    },
  }
}
