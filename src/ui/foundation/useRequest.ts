import { useEffect, useRef, useState } from 'react'
import { problemSentence } from './api/problemSentence.ts'
import { keepFocusNear } from './controls/keepFocus.ts'

/** What to say of a failure: a text for one that the back end has no sentence for, or for any. */
type Otherwise = string | ((error: unknown) => string)

/**
 * Runs the requests of a row or dialog, and keeps the sentence to show when one fails: the back
 * end's own, or `otherwise` where it sent none. `setProblem` is for what is refused unsent.
 */
export function useRequest(otherwise?: Otherwise) {
  const [running, setRunning] = useState(false)
  const [problem, setProblem] = useState('')
  /** Gives the focus back to what had it: a control that is disabled meanwhile, or goes, loses it. */
  const giveBack = useRef(() => {})
  useEffect(() => {
    if (!running) giveBack.current()
  }, [running])
  // It may be the whole row that goes.
  useEffect(() => () => giveBack.current(), [])

  /** Gives whether it worked. */
  async function run(request: () => Promise<void>, otherwiseNow = otherwise): Promise<boolean> {
    giveBack.current = keepFocusNear(document.activeElement)
    setRunning(true)
    setProblem('')
    try {
      await request()
      return true
    } catch (error) {
      const isText = typeof otherwiseNow !== 'function'
      setProblem(isText ? problemSentence(error, otherwiseNow) : otherwiseNow(error))
      return false
    } finally {
      setRunning(false)
    }
  }
  return { run, running, problem, setProblem }
}
