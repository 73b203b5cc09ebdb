import { startTransition } from 'react'
import { isSameList } from '../isSameList.ts'
import { useKeptState } from '../state/useKept.ts'
import { useStoredChoice } from '../useStoredChoice.ts'

export const PAGE_SIZE_OPTIONS = [25, 50, 75, 100] as const
const DEFAULT_PAGE_SIZE = 50
const PAGE_SIZES = PAGE_SIZE_OPTIONS.map(String)

/**
 * The page that a list shows, counted from 1. It is the first again when one of `resetDeps`
 * changes, and never lies beyond the last. The page size is remembered under `storageKey`.
 */
export function usePaging(storageKey: string, totalItems: number, resetDeps: readonly unknown[]) {
  const [size, updateSize] = useStoredChoice(
    `${storageKey}-page-size`,
    PAGE_SIZES,
    String(DEFAULT_PAGE_SIZE),
  )
  const pageSize = Number(size)
  const [page, setPage] = useKeptState(`${storageKey} page`, () => 1)
  const [lastDeps, setLastDeps] = useKeptState(`${storageKey} choices`, () => resetDeps)

  const lastPage = pageCount(totalItems, pageSize)
  if (!isSameList(lastDeps, resetDeps)) {
    setLastDeps(resetDeps)
    setPage(1)
  } else if (page > lastPage) {
    setPage(lastPage)
  }

  return {
    page,
    /** Changes with all that makes it another list, for `KeptScroller`. */
    shownList: [page, ...resetDeps],
    /** Drawing a page takes a moment, which mustn't hold up the next click. */
    setPage: (next: number) => startTransition(() => setPage(next)),
    pageSize,
    handlePageSizeChange(next: number) {
      updateSize(String(next))
      setPage(1)
    },
  }
}

export function pageCount(totalItems: number, pageSize: number): number {
  return Math.max(1, Math.ceil(totalItems / pageSize))
}
