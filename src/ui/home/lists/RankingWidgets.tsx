/*
 * Renders two rankings on Home: blocks by their use in prompts, and items by their number of
 * versions. Each widget computes its ranking in a memo from the Home library and its own settings,
 * then passes it to `RankedList`, which puts the count at the end of each row.
 */
import { useMemo } from 'react'
import { cn } from '../../foundation/controls/cn.ts'
import { KeptScroller } from '../../foundation/state/KeptScroller.tsx'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { RovingRows } from '../../foundation/table/RovingRows.tsx'
import { EmptyWidget } from '../EmptyWidget.tsx'
import { useHomeLibrary } from '../useHomeLibrary.ts'
import type { WidgetProps } from '../widgetProps.ts'
import { ArtifactRowMini, KIND_COLUMNS } from './ArtifactRowMini.tsx'
import { blockUsageRanking, type RankedEntry, versionRanking } from './rankings.ts'

export function BlockUsageWidget({ widget }: WidgetProps) {
  const { sortDir, limit } = widget.config
  const library = useHomeLibrary()
  // Depends on the two settings it uses rather than on the whole config, so changing another one
  // doesn't rank the library again.
  const ranked = useMemo(
    () => blockUsageRanking(library, { sortDir, limit }),
    [library, sortDir, limit],
  )
  return (
    <RankedList
      widget={widget}
      ranked={ranked}
      showsKind={false}
      empty="No blocks to rank yet — reference a block in a prompt to see it here."
    />
  )
}

export function VersionHistoryWidget({ widget }: WidgetProps) {
  const { sortDir, limit, showType, kindFilter } = widget.config
  // Taken apart so that the memo can compare plain booleans: a new filter object with the same
  // flags then keeps the ranking.
  const { block, dynamicPrompt, staticPrompt, markdown } = kindFilter
  const library = useHomeLibrary()
  const { versionCounts } = useAppData()
  const ranked = useMemo(() => {
    // Put together inside the memo, because an object built outside would differ on each render if
    // it were a dependency.
    const kinds = { block, dynamicPrompt, staticPrompt, markdown }
    return versionRanking(library, versionCounts, kinds, { sortDir, limit })
  }, [library, versionCounts, block, dynamicPrompt, staticPrompt, markdown, sortDir, limit])
  return (
    <RankedList
      widget={widget}
      ranked={ranked}
      showsKind={showType}
      empty="No version history yet — edit a block or prompt to start building one."
    />
  )
}

interface RankedListProps extends Pick<WidgetProps, 'widget'> {
  ranked: readonly RankedEntry[]
  showsKind: boolean
  empty: string
}

function RankedList({ widget, ranked, showsKind, empty }: RankedListProps) {
  // Comes before the check for an empty ranking, which would otherwise show the hint while the
  // data is still on its way.
  if (useAppData().loading) return null
  if (ranked.length === 0) return <EmptyWidget>{empty}</EmptyWidget>
  return (
    <RovingRows className="min-h-0 flex-1">
      <KeptScroller name={widget.id} className={cn('h-full scrolls-2 pb-2', KIND_COLUMNS)}>
        {ranked.map(({ entry, count }) => (
          <ArtifactRowMini key={entry.key} entry={entry} showsKind={showsKind}>
            <span className="shrink-0 font-semibold tabular-nums">{count}</span>
          </ArtifactRowMini>
        ))}
      </KeptScroller>
    </RovingRows>
  )
}
