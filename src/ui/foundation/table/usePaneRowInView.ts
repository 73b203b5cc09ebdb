import { type RefObject, use, useEffect } from 'react'
import { scrollIntoScroller } from '../longLists/scrolling.ts'
import { useKept } from '../state/useKept.ts'
import { CurrentPlace } from '../state/useScreen.ts'

interface PagedRows<Row> {
  sortedRows: readonly Row[]
  page: number
  pageSize: number
  setPage: (page: number) => void
}

const SHOWN_ROW = 'row brought into sight'

interface ShownRow {
  id: string
  /** What the screen was opened for then. */
  request: unknown
}

/**
 * Turns to the page of the row that the detail pane shows, and scrolls it into sight. Only once
 * for each row: from then on the person may look elsewhere, and come back there.
 */
export function usePaneRowInView<Row extends { id: string }>(
  browser: RefObject<HTMLElement | null>,
  { sortedRows, page, pageSize, setPage }: PagedRows<Row>,
  isPaneActive: ((row: Row) => boolean) | undefined,
) {
  const kept = useKept()
  const request = use(CurrentPlace)?.request

  // After every drawing: it may come with the next page or the next reload.
  useEffect(() => {
    const index = isPaneActive ? sortedRows.findIndex(isPaneActive) : -1
    const id = sortedRows[index]?.id ?? null
    if (id === null) {
      kept.delete(SHOWN_ROW)
      return
    }
    const last = kept.get(SHOWN_ROW) as ShownRow | undefined
    if (id === last?.id && (!request || request === last.request)) return

    const itsPage = Math.floor(index / pageSize) + 1
    if (itsPage !== page) return setPage(itsPage)
    const element = browser.current?.querySelector<HTMLElement>('[data-pane-active]')
    if (!element) return
    kept.set(SHOWN_ROW, { id, request } satisfies ShownRow)
    // What was clicked must stay where it is, or a double click would end on its neighbour.
    if (!element.matches(':hover')) scrollIntoScroller(element)
  })
}
