import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { WEB_HISTORY_PAGE_SIZE, type WebHistoryPage } from '../../../../shared/web/webTabs.ts'
import { announce } from '../../../foundation/announce.ts'
import { apiClient } from '../../../foundation/api/apiClient.ts'
import { useSettings } from '../../../foundation/state/useSettings.tsx'
import {
  WEB_DATA_CLEARED_EVENT,
  WEB_HISTORY_CHANGED_EVENT,
} from '../../../foundation/state/windowEvents.ts'

const TYPING_PAUSE_MS = 200
const UNREAD = "Your history couldn't be loaded. Try again."

/** The pages that match a search, read page by page; null until the first answer. */
export function useWebHistory(query: string, isActive: boolean) {
  const { webHistoryDays } = useSettings().settings
  const [page, setPage] = useState<WebHistoryPage | null>(null)
  const [problem, setProblem] = useState('')
  /** Only the answer to the latest question counts. */
  const question = useRef(0)

  async function read(before?: string) {
    const round = ++question.current
    try {
      const next = await apiClient.webHistory.list({
        q: query,
        limit: WEB_HISTORY_PAGE_SIZE,
        before,
      })
      if (round !== question.current) return
      const earlier = before ? (page?.entries ?? []) : []
      setPage({ ...next, entries: [...earlier, ...next.entries] })
      setProblem('')
    } catch {
      if (round !== question.current) return
      setProblem(UNREAD)
      setPage((last) => last ?? { entries: [], hasMore: false })
    }
  }

  const readFirstPage = useEffectEvent(() => read())
  // biome-ignore lint/correctness/useExhaustiveDependencies: with fewer days there are fewer pages
  useEffect(() => {
    if (!isActive) return
    const timer = setTimeout(readFirstPage, query === '' ? 0 : TYPING_PAUSE_MS)
    return () => clearTimeout(timer)
  }, [query, isActive, webHistoryDays])
  useEffect(() => {
    const events = [WEB_DATA_CLEARED_EVENT, WEB_HISTORY_CHANGED_EVENT]
    const readAgain = () => void readFirstPage()
    for (const event of events) window.addEventListener(event, readAgain)
    return () => {
      for (const event of events) window.removeEventListener(event, readAgain)
    }
  }, [])

  /** Tells all lists of the history once something was removed. */
  async function change(removal: Promise<unknown>, otherwise: string) {
    try {
      await removal
      window.dispatchEvent(new Event(WEB_HISTORY_CHANGED_EVENT))
      announce('Removed')
    } catch {
      setProblem(otherwise)
    }
  }
  return {
    page,
    problem,
    readMore: () => read(page?.entries.at(-1)?.visitedAt),
    remove: (id: string) =>
      change(apiClient.webHistory.remove(id), "That page couldn't be removed. Try again."),
    removeAll: () =>
      change(apiClient.webHistory.removeAll(), "Your history couldn't be cleared. Try again."),
  }
}
