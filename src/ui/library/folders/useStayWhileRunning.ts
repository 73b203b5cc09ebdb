import { useRef } from 'react'

/** Keeps a dialog open while its work is running: only there is it told how that ended. */
export function useStayWhileRunning<Choice extends unknown[]>(
  work: (...choice: Choice) => Promise<void>,
  onClose: () => void,
) {
  const isRunning = useRef(false)
  return {
    close: () => isRunning.current || onClose(),
    async work(...choice: Choice) {
      isRunning.current = true
      await work(...choice).finally(() => {
        isRunning.current = false
      })
    },
  }
}
