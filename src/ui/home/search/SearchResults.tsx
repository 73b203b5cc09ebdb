import { Archive } from 'lucide-react'
import { type RefObject, useLayoutEffect, useRef } from 'react'
import { Badge } from '../../foundation/controls/Badge.tsx'
import { cn } from '../../foundation/controls/cn.ts'
import { findScroller } from '../../library/scrolling.ts'
import { useLinesInSight } from '../../library/useLinesInSight.ts'
import { HitIcon } from './HitIcon.tsx'
import { RESULT_LIMIT, type SearchGroup } from './searchGroups.ts'
import { hitBadge, hitDetail, hitTitle, type SearchHit } from './searchHits.ts'

const HIT_HEIGHT = 46
const HEADING_HEIGHT = 28

interface ResultActions {
  listId: string
  /** What has been searched for. */
  query: string
  activeKey: string | undefined
  onPoint: (key: string) => void
  onOpen: (hit: SearchHit) => void
}

interface SearchResultsProps extends ResultActions {
  groups: readonly SearchGroup[]
  /** Null while the back end is still searching. */
  answer: { truncated: boolean; failed: boolean } | null
}

export function SearchResults({ groups, answer, ...actions }: SearchResultsProps) {
  const isCut = answer?.truncated || groups.some((group) => group.isCut)
  let firstIndex = 0
  return (
    <>
      <div
        id={actions.listId}
        role="listbox"
        aria-label="Search results"
        aria-busy={answer === null}
      >
        {groups.map((group) => {
          const start = firstIndex
          firstIndex += group.hits.length
          return <ResultGroup key={group.id} group={group} firstIndex={start} {...actions} />
        })}
      </div>
      <div role="status" className="px-2 text-text-3 *:py-1.5">
        {answer === null && <p>Searching…</p>}
        {answer?.failed && <p>Search couldn’t finish. Try again in a moment.</p>}
        {answer && !answer.failed && groups.length === 0 && (
          <p className="wrap-anywhere">Nothing matches “{actions.query}”.</p>
        )}
        {isCut && (
          <p>
            Only the first {RESULT_LIMIT} matches of each kind are listed. Type more to narrow them
            down.
          </p>
        )}
      </div>
    </>
  )
}

interface ResultGroupProps extends ResultActions {
  group: SearchGroup
  /** The position of its first hit among those of all groups. */
  firstIndex: number
}

/** Only the rows in sight are drawn. */
function ResultGroup({
  group,
  firstIndex,
  listId,
  query,
  activeKey,
  onPoint,
  onOpen,
}: ResultGroupProps) {
  const { id, label, hits } = group
  const run = useRef<HTMLDivElement>(null)
  const { first, end } = useLinesInSight(run, hits.length, HIT_HEIGHT)
  const activeRow = hits.findIndex(({ key }) => key === activeKey)
  useRowInSight(run, activeRow, query)
  const headingId = `${listId}-${id}`

  return (
    // biome-ignore lint/a11y/useSemanticElements: a list box may only hold groups and options
    <div role="group" aria-labelledby={headingId}>
      <div
        id={headingId}
        style={{ height: HEADING_HEIGHT }}
        className="flex items-center gap-1.5 px-2 text-caption font-medium text-text-3"
      >
        {id === 'archive' && <Archive aria-hidden className="size-3.5" />}
        {label}
      </div>
      <div
        ref={run}
        role="presentation"
        style={{ height: hits.length * HIT_HEIGHT, paddingTop: first * HIT_HEIGHT }}
      >
        {hits.slice(first, end).map((hit, offset) => (
          <HitRow
            key={hit.key}
            id={hitId(listId, firstIndex + first + offset)}
            hit={hit}
            isActive={hit.key === activeKey}
            onPoint={onPoint}
            onOpen={onOpen}
          />
        ))}
      </div>
    </div>
  )
}

interface HitRowProps extends Pick<ResultActions, 'onPoint' | 'onOpen'> {
  id: string
  hit: SearchHit
  isActive: boolean
}

function HitRow({ id, hit, isActive, onPoint, onOpen }: HitRowProps) {
  const title = hitTitle(hit)
  const detail = hitDetail(hit)
  const badge = hitBadge(hit)
  return (
    <button
      id={id}
      type="button"
      role="option"
      tabIndex={-1}
      aria-selected={isActive}
      onPointerMove={() => isActive || onPoint(hit.key)}
      onClick={() => onOpen(hit)}
      style={{ height: HIT_HEIGHT }}
      className="flex w-full items-center gap-2.5 rounded-row px-2 text-left aria-selected:bg-press"
    >
      <span className="flex size-4 shrink-0 items-center justify-center text-text-2">
        <HitIcon hit={hit} />
      </span>
      <span className="min-w-0 flex-1">
        <span
          title={title}
          className={cn('block truncate font-medium', hit.kind === 'variable' && 'font-mono')}
        >
          {hit.kind === 'variable' ? `{{${title}}}` : title}
        </span>
        {detail && (
          <span title={detail} className="block truncate text-caption text-text-3">
            {detail}
          </span>
        )}
      </span>
      {badge && (
        <Badge variant="secondary" className="max-w-[40%]">
          <span className="truncate">{badge}</span>
        </Badge>
      )}
    </button>
  )
}

export function hitId(listId: string, index: number): string {
  return `${listId}-option-${index}`
}

/** Scrolls as little as it takes to show the row, and with the first one its heading. */
function useRowInSight(run: RefObject<HTMLElement | null>, row: number, query: string) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new search starts at the top again
  useLayoutEffect(() => {
    const element = run.current
    const scroller = element && findScroller(element)
    if (!scroller || row === -1) return
    const sight = scroller.getBoundingClientRect()
    const top = element.getBoundingClientRect().top + row * HIT_HEIGHT
    const above = top - (row === 0 ? HEADING_HEIGHT : 0) - sight.top
    const below = top + HIT_HEIGHT - sight.bottom
    if (above < 0) scroller.scrollTop += above
    else if (below > 0) scroller.scrollTop += below
  }, [run, row, query])
}
