import { useEffect, useRef, useState } from 'react'
import { problemSentence } from './api/problemSentence.ts'
import { keepFocus } from './controls/keepFocus.ts'

/**
 * Runs the requests of a row or dialog, and keeps the sentence to show when one fails: the back
 * end's own, or `otherwise` where it sent none. `setProblem` is for what is refused unsent.
 */
export function useRequest(otherwise?: string) {
  const [running, setRunning] = useState(false)
  const [problem, setProblem] = useState('')
  /** What had the focus when it was sent: a control that is disabled meanwhile loses it. */
  const sender = useRef<HTMLElement>(null)
  useEffect(() => {
    if (!running) keepFocus(sender.current)
  }, [running])

  async function run(request: () => Promise<void>, otherwiseNow = otherwise) {
    sender.current = document.activeElement as HTMLElement | null
    setRunning(true)
    setProblem('')
    try {
      await request()
    } catch (error) {
      setProblem(problemSentence(error, otherwiseNow))
    } finally {
      setRunning(false)
    }
  }
  return { run, running, problem, setProblem }
}
