import { Archive } from 'lucide-react'
import { useLayoutEffect, useMemo, useRef, useState } from 'react'
import { type Block, PERSONAL_LIBRARY_ID, type Prompt } from '../../../shared/items.ts'
import { Badge } from '../../foundation/controls/Badge.tsx'
import { cn } from '../../foundation/controls/cn.ts'
import { useFolders } from '../../foundation/state/useAppData.tsx'
import { placesOfNamesakes } from '../../library/entries/namesakes.ts'
import { LibraryOf } from '../../library/LibraryBadge.tsx'
import { HitIcon } from './HitIcon.tsx'
import { RESULT_LIMIT } from './localHits.ts'
import {
  EDGE,
  HEADING_HEIGHT,
  HIT_HEIGHT,
  hitsToDraw,
  type PlacedGroup,
  placeGroups,
  SIGHT_HEIGHT,
  scrolledSteps,
  scrollToHit,
} from './resultLayout.ts'
import type { SearchGroup } from './searchGroups.ts'
import { hitBadge, hitDetail, hitLibraryId, hitTitle, type SearchHit } from './searchHits.ts'

interface HitActions {
  onPoint: (hit: SearchHit) => void
  onOpen: (hit: SearchHit) => void
}

interface SearchResultsProps extends HitActions {
  listId: string
  /** What has been searched for. */
  query: string
  groups: readonly SearchGroup[]
  /** The position of the active hit among those of all groups. */
  activeIndex: number
  /** Null while the back end is still searching. */
  answer: { truncated: boolean; failed: boolean } | null
}

export function SearchResults({
  listId,
  query,
  groups,
  activeIndex,
  answer,
  ...actions
}: SearchResultsProps) {
  const scroller = useRef<HTMLDivElement>(null)
  const [scrolled, setScrolled] = useState(0)
  const placed = placeGroups(groups)
  const isCut = answer?.truncated || groups.some((group) => group.isCut)

  const lookAgain = () => setScrolled(scrolledSteps(scroller.current?.scrollTop ?? 0))
  // biome-ignore lint/correctness/useExhaustiveDependencies: an answer that arrives scrolls nothing
  useLayoutEffect(() => {
    const list = scroller.current!
    list.scrollTop = scrollToHit(placed, activeIndex, list.scrollTop, list.clientHeight)
    lookAgain()
  }, [query, activeIndex])

  return (
    <div
      ref={scroller}
      onScroll={lookAgain}
      style={{ maxHeight: `min(70vh, ${SIGHT_HEIGHT}px)`, padding: EDGE }}
      className="overflow-y-auto"
    >
      <div id={listId} role="listbox" aria-label="Search results" aria-busy={answer === null}>
        {placed.map((group) => (
          <ResultGroup
            key={group.id}
            group={group}
            listId={listId}
            scrolled={scrolled}
            activeIndex={activeIndex}
            {...actions}
          />
        ))}
      </div>
      <div role="status" className="px-2 text-text-3 *:py-1.5">
        {answer === null && <p>Searching…</p>}
        {answer?.failed && <p>Search couldn’t finish. Try again in a moment.</p>}
        {answer && !answer.failed && groups.length === 0 && (
          <p className="line-clamp-4 wrap-anywhere">Nothing matches “{query}”.</p>
        )}
        {isCut && (
          <p>
            Only the first {RESULT_LIMIT} matches of each kind are listed. Type more to narrow them
            down.
          </p>
        )}
      </div>
    </div>
  )
}

interface ResultGroupProps extends HitActions {
  group: PlacedGroup
  listId: string
  scrolled: number
  activeIndex: number
}

function ResultGroup({ group, listId, scrolled, activeIndex, ...actions }: ResultGroupProps) {
  const { id, label, hits, firstIndex } = group
  const { first, end } = hitsToDraw(group, scrolled)
  const headingId = `${listId}-${id}`
  const folders = useFolders()
  const placeOf = useMemo(
    () =>
      placesOfNamesakes(
        hits.flatMap((hit) => itemOf(hit) ?? []),
        folders,
      ),
    [hits, folders],
  )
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
        role="presentation"
        style={{ height: hits.length * HIT_HEIGHT, paddingTop: first * HIT_HEIGHT }}
      >
        {hits.slice(first, end).map((hit, offset) => {
          const index = firstIndex + first + offset
          const item = itemOf(hit)
          return (
            <HitRow
              key={hit.key}
              id={hitId(listId, index)}
              hit={hit}
              place={item && placeOf(item)}
              isActive={index === activeIndex}
              {...actions}
            />
          )
        })}
      </div>
    </div>
  )
}

function itemOf(hit: SearchHit): Block | Prompt | null {
  return hit.kind === 'block' ? hit.block : hit.kind === 'prompt' ? hit.prompt : null
}

interface HitRowProps extends HitActions {
  id: string
  hit: SearchHit
  place: string | null
  isActive: boolean
}

function HitRow({ id, hit, place, isActive, onPoint, onOpen }: HitRowProps) {
  const title = hitTitle(hit)
  const detail = [place, hitDetail(hit)].filter(Boolean).join(' · ')
  const badge = hitBadge(hit)
  const libraryId = hitLibraryId(hit)
  return (
    <button
      id={id}
      type="button"
      role="option"
      tabIndex={-1}
      aria-selected={isActive}
      onPointerMove={() => isActive || onPoint(hit)}
      onClick={() => onOpen(hit)}
      style={{ height: HIT_HEIGHT }}
      className="flex w-full items-center gap-2.5 rounded-row px-2 text-left aria-selected:bg-press"
    >
      <span className="flex size-4 shrink-0 items-center justify-center text-text-2">
        <HitIcon hit={hit} />
      </span>
      <span className="min-w-0 flex-1">
        <span
          dir="auto"
          title={title}
          className={cn('block truncate font-medium', hit.kind === 'variable' && 'font-mono')}
        >
          {hit.kind === 'variable' ? `{{${title}}}` : title}
        </span>
        {detail && (
          <span dir="auto" title={detail} className="block truncate text-caption text-text-3">
            {detail}
          </span>
        )}
      </span>
      {libraryId !== PERSONAL_LIBRARY_ID && <LibraryOf libraryId={libraryId} />}
      {badge && (
        <Badge variant="secondary" className="max-w-[40%]">
          {badge}
        </Badge>
      )}
    </button>
  )
}

export function hitId(listId: string, index: number): string {
  return `${listId}-option-${index}`
}
