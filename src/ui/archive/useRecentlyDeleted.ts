import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { RecentlyDeletedItem } from '../../shared/schemas/deletedItems.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { problemSentence } from '../foundation/api/problemSentence.ts'
import { useLibraries } from '../foundation/state/useLibraries.tsx'

/** The deleted items of every library; read again when something arrives from another computer. */
export function useRecentlyDeleted() {
  const { entries } = useLibraries()
  /** Null until they have been read once. */
  const [items, setItems] = useState<readonly RecentlyDeletedItem[] | null>(null)
  const [problem, setProblem] = useState('')
  const lastRound = useRef(0)

  /** Always ends well: a failure is the list's own problem, not that of what was done before. */
  async function reload() {
    lastRound.current += 1
    const round = lastRound.current
    try {
      const answer = await apiClient.recentlyDeleted.list()
      if (round !== lastRound.current) return
      setItems(answer)
      setProblem('')
    } catch (error) {
      if (round !== lastRound.current) return
      setProblem(problemSentence(error, 'Could not load Recently deleted.'))
    }
  }

  const readAgain = useEffectEvent(reload)
  const changes = entries.map(({ library, changes }) => `${library.id} ${changes}`).join()
  // biome-ignore lint/correctness/useExhaustiveDependencies: again for each change elsewhere
  useEffect(() => {
    readAgain()
  }, [changes])

  return { items, problem, reload }
}
