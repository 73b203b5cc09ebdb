import { useState } from 'react'
import { problemSentence } from './api/problemSentence.ts'

/**
 * Runs a request and keeps the sentence to show when it fails: the back end's own, or
 * `otherwise` where it sent none.
 */
export function useRequest(otherwise?: string) {
  const [running, setRunning] = useState(false)
  const [problem, setProblem] = useState('')

  async function run(request: () => Promise<void>) {
    setRunning(true)
    setProblem('')
    try {
      await request()
    } catch (error) {
      setProblem(problemSentence(error, otherwise))
    } finally {
      setRunning(false)
    }
  }
  return { run, running, problem }
}
