import { type RefObject, useEffect, useRef } from 'react'
import { scrollIntoScroller } from '../../foundation/longLists/scrolling.ts'
import { type ArtifactEntry, entryKey } from '../entries/entries.ts'
import type { ArtifactListState } from './useArtifactListState.ts'

/**
 * Turns to the page of the entry that the detail pane shows, and scrolls it into sight. Only
 * once for each entry: from then on the person may look elsewhere.
 */
export function usePaneEntryInView(
  browser: RefObject<HTMLElement | null>,
  { sortedRows, page, pageSize, setPage }: ArtifactListState,
  isPaneActive: ((entry: ArtifactEntry) => boolean) | undefined,
) {
  const lastShown = useRef<string>(null)

  // After every drawing: its row may come with the next page or the next reload.
  useEffect(() => {
    const index = isPaneActive ? sortedRows.findIndex(isPaneActive) : -1
    const key = index === -1 ? null : entryKey(sortedRows[index]!)
    if (key === null) lastShown.current = null
    if (key === lastShown.current) return

    const itsPage = Math.floor(index / pageSize) + 1
    if (itsPage !== page) return setPage(itsPage)
    const element = browser.current?.querySelector<HTMLElement>('[data-pane-active]')
    if (!element) return
    lastShown.current = key
    // What was clicked must stay where it is, or a double click would end on its neighbour.
    if (!element.matches(':hover')) scrollIntoScroller(element)
  })
}
