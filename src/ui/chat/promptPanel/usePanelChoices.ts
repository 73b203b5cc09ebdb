import { useMemo, useState } from 'react'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useFeature } from '../../foundation/state/useSettings.tsx'
import { readStored, readStoredText, writeStored } from '../../foundation/storedChoices.ts'
import type { SortDirection } from '../../foundation/table/columns.ts'
import {
  type FolderScope,
  isForMarks,
  PANEL_SORTS,
  type PanelFilter,
  type PanelSort,
  readFilter,
  readScope,
  startingDirection,
  withoutMarks,
  writeFilter,
  writeScope,
} from './panelChoices.ts'

const PREFIX = 'brindlewick.promptPanel.'
const SORT_IDS = PANEL_SORTS.map(({ value }) => value)

export type PanelChoices = ReturnType<typeof usePanelChoices>

/** What the panel shows, in which order; this computer remembers it. */
export function usePanelChoices() {
  const { folders } = useAppData()
  const hasMarks = useFeature('favoritesRatings')
  const [filter, setFilter] = useState(() => readFilter(readStoredText(`${PREFIX}filter`)))
  const [sort, setSort] = useState(() => readStored(`${PREFIX}sortKey`, SORT_IDS, 'name'))
  const [direction, setDirection] = useState(() =>
    readStored<SortDirection>(`${PREFIX}sortDir`, ['asc', 'desc'], 'asc'),
  )
  const [scope, setScope] = useState(() =>
    readScope(readStoredText(`${PREFIX}folderScope`), folders),
  )
  const [showsMarks, setShowsMarks] = useState(
    () => readStoredText(`${PREFIX}showListMetadata`) !== 'false',
  )
  const offeredFilter = useMemo(
    () => (hasMarks ? filter : withoutMarks(filter)),
    [filter, hasMarks],
  )
  const isMarkless = !hasMarks && isForMarks(sort)

  function changeDirection(next: SortDirection) {
    setDirection(next)
    writeStored(`${PREFIX}sortDir`, next)
  }
  return {
    hasMarks,
    filter: offeredFilter,
    changeFilter(offered: PanelFilter) {
      // A kind that isn't offered now stays chosen for when it is.
      const hidden = hasMarks ? [] : [...(filter ?? [])].filter(isForMarks)
      const next = offered && new Set([...offered, ...hidden])
      setFilter(next)
      writeStored(`${PREFIX}filter`, writeFilter(next))
    },
    sort: isMarkless ? 'name' : sort,
    changeSort(next: PanelSort) {
      setSort(next)
      writeStored(`${PREFIX}sortKey`, next)
      changeDirection(startingDirection(next))
    },
    direction: isMarkless ? 'asc' : direction,
    turnDirection: () => changeDirection(direction === 'asc' ? 'desc' : 'asc'),
    scope,
    changeScope(next: FolderScope) {
      setScope(next)
      writeStored(`${PREFIX}folderScope`, writeScope(next))
    },
    showsMarks: hasMarks && showsMarks,
    changeShowsMarks(next: boolean) {
      setShowsMarks(next)
      writeStored(`${PREFIX}showListMetadata`, String(next))
    },
  } as const
}
