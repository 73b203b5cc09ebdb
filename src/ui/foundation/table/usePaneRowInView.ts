import { type RefObject, useEffect, useRef } from 'react'
import { scrollIntoScroller } from '../longLists/scrolling.ts'

interface PagedRows<Row> {
  sortedRows: readonly Row[]
  page: number
  pageSize: number
  setPage: (page: number) => void
}

/**
 * Turns to the page of the row that the detail pane shows, and scrolls it into sight. Only once
 * for each row: from then on the person may look elsewhere.
 */
export function usePaneRowInView<Row extends { id: string }>(
  browser: RefObject<HTMLElement | null>,
  { sortedRows, page, pageSize, setPage }: PagedRows<Row>,
  isPaneActive: ((row: Row) => boolean) | undefined,
) {
  const lastShown = useRef<string>(null)

  // After every drawing: it may come with the next page or the next reload.
  useEffect(() => {
    const index = isPaneActive ? sortedRows.findIndex(isPaneActive) : -1
    const id = sortedRows[index]?.id ?? null
    if (id === null) lastShown.current = null
    if (id === lastShown.current) return

    const itsPage = Math.floor(index / pageSize) + 1
    if (itsPage !== page) return setPage(itsPage)
    const element = browser.current?.querySelector<HTMLElement>('[data-pane-active]')
    if (!element) return
    lastShown.current = id
    // What was clicked must stay where it is, or a double click would end on its neighbour.
    if (!element.matches(':hover')) scrollIntoScroller(element)
  })
}
