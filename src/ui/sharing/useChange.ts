import { useEffect, useRef, useState } from 'react'
import { useRequest } from '../foundation/useRequest.ts'

interface Change<Answer> {
  /** Only its failure is told. */
  send: () => Promise<Answer>
  /** At once: what is answered once can't be asked for again. */
  keep: (answer: Answer) => void | Promise<void>
  /** Not waited for, and may fail: the next poll catches up. */
  follow?: () => Promise<unknown>
}

/**
 * A step that changes a library: once it has worked, nothing that comes after makes it a failure.
 * With a `folder`, a problem is told only until another one is chosen.
 */
export function useChange(folder: string | null = null) {
  const { run, running, problem } = useRequest()
  const [sentFolder, setSentFolder] = useState(folder)
  const isGone = useRef(false)
  useEffect(() => {
    isGone.current = false
    return () => {
      isGone.current = true
    }
  }, [])

  function change<Answer>({ send, keep, follow }: Change<Answer>): Promise<unknown> {
    setSentFolder(folder)
    return run(async () => {
      const answer = await send()
      // Who closed the dialog meanwhile sees no kit; it waits to be collected.
      if (!isGone.current) await keep(answer)
      follow?.().catch(() => {})
    })
  }
  return { change, running, problem: folder === sentFolder ? problem : '' }
}
