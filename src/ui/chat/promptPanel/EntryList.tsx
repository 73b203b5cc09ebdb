import { Heart } from 'lucide-react'
import { type KeyboardEvent, useEffect, useMemo, useRef } from 'react'
import { type Library, PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { cn } from '../../foundation/controls/cn.ts'
import { LineRun } from '../../foundation/longLists/LineRun.tsx'
import { useFolders } from '../../foundation/state/useAppData.tsx'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import type { ArtifactEntry } from '../../library/entries/entries.ts'
import { getEntryIcon } from '../../library/entries/itemIcons.ts'
import { placesOfNamesakes } from '../../library/entries/namesakes.ts'
import { StarRating } from '../../library/StarRating.tsx'

interface EntryListProps {
  entries: readonly ArtifactEntry[]
  selectedKey: string | null
  onSelect: (key: string) => void
  onOpen: (entry: ArtifactEntry) => void
  showsMarks: boolean
}

interface LibraryGroup {
  id: string
  name: string
  isReadOnly: boolean
  entries: ArtifactEntry[]
}

const LINE_HEIGHT = 30
const LINE_HEIGHT_WITH_MARKS = 46

/** The blocks and prompts to run; with several libraries, one group for each. */
export function EntryList(props: EntryListProps) {
  const { entries, selectedKey, onSelect, onOpen, showsMarks } = props
  const list = useRef<HTMLDivElement>(null)
  const { libraries } = useLibraries()
  const groups = useMemo(() => groupByLibrary(entries, libraries), [entries, libraries])
  const inOrder = useMemo(() => groups.flatMap((group) => group.entries), [groups])
  const hasGroups = groups.length > 1
  const folders = useFolders()
  const placeOf = useMemo(
    () =>
      placesOfNamesakes(
        entries.map(({ data }) => data),
        folders,
      ),
    [entries, folders],
  )

  // The focus follows the selection, once the next row is drawn.
  const followsKeys = useRef(false)
  // biome-ignore lint/correctness/useExhaustiveDependencies: for each other row
  useEffect(() => {
    if (!followsKeys.current) return
    followsKeys.current = false
    list.current?.querySelector<HTMLElement>('[aria-selected="true"]')?.focus()
  }, [selectedKey])

  function takeKey(event: KeyboardEvent) {
    const last = inOrder.length - 1
    const index = inOrder.findIndex(({ key }) => key === selectedKey)
    const next = {
      ArrowDown: index + 1,
      ArrowUp: index < 0 ? last : index - 1,
      Home: 0,
      End: last,
    }[event.key]
    if (next === undefined || last < 0) return
    event.preventDefault()
    followsKeys.current = true
    const select = () => onSelect(inOrder[Math.min(Math.max(next, 0), last)]!.key)
    if (event.key.startsWith('Arrow')) return select()
    // Only the rows in sight are there: so it scrolls first.
    list.current!.scrollTop = event.key === 'Home' ? 0 : list.current!.scrollHeight
    requestAnimationFrame(select)
  }

  if (entries.length === 0) return <p className="px-4 py-2 text-text-3">No matches.</p>
  return (
    <div
      ref={list}
      role="listbox"
      aria-label="Prompts and blocks"
      tabIndex={selectedKey && inOrder.some(({ key }) => key === selectedKey) ? -1 : 0}
      onKeyDown={takeKey}
      className="h-full scrolls-2 pb-2 -outline-offset-2"
    >
      {groups.map(({ id, name, isReadOnly, entries }) => (
        // biome-ignore lint/a11y/useSemanticElements: a group of options
        <div key={id} role="group" aria-label={name}>
          {hasGroups && (
            <p className="sticky top-0 z-1 flex items-baseline justify-between gap-2 bg-surface px-2 pt-2 pb-1 text-caption font-medium text-text-3">
              <span dir="auto" className="truncate">
                {name}
              </span>
              {isReadOnly && <span className="font-normal">Read-only</span>}
            </p>
          )}
          <LineRun lines={entries} lineHeight={showsMarks ? heightWithMarks : LINE_HEIGHT}>
            {(entry) => (
              <EntryRow
                key={entry.key}
                entry={entry}
                place={placeOf(entry.data)}
                libraryName={hasGroups ? name : null}
                isSelected={entry.key === selectedKey}
                showsMarks={showsMarks && isMarked(entry)}
                onSelect={() => onSelect(entry.key)}
                onOpen={() => onOpen(entry)}
              />
            )}
          </LineRun>
        </div>
      ))}
    </div>
  )
}

interface EntryRowProps {
  entry: ArtifactEntry
  /** What tells it from another one of its name. */
  place: string | null
  libraryName: string | null
  isSelected: boolean
  showsMarks: boolean
  onSelect: () => void
  onOpen: () => void
}

function EntryRow(props: EntryRowProps) {
  const { entry, place, libraryName, isSelected, showsMarks, onSelect, onOpen } = props
  const label = place ?? libraryName
  const Icon = getEntryIcon(entry)
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the list has the keys
    <div
      role="option"
      // The arrow down leads here from the search.
      data-row
      aria-selected={isSelected}
      tabIndex={isSelected ? 0 : -1}
      onFocus={onSelect}
      onClick={onSelect}
      onDoubleClick={onOpen}
      style={{ height: showsMarks ? LINE_HEIGHT_WITH_MARKS : LINE_HEIGHT }}
      className={cn(
        'flex cursor-pointer gap-2 rounded-row px-2 py-1.25 hover:bg-hover',
        !showsMarks && 'items-center',
        isSelected && 'bg-tint hover:bg-tint',
      )}
    >
      <Icon aria-hidden className={cn('shrink-0 text-text-3', showsMarks && 'mt-0.5')} />
      <div className="min-w-0 flex-1">
        <p className="flex items-baseline gap-2">
          <span dir="auto" title={entry.name} className="min-w-0 flex-1 truncate">
            {entry.name}
          </span>
          {label && (
            <span
              dir="auto"
              title={label}
              className={cn(
                'shrink-0 truncate text-caption text-text-3',
                place ? 'max-w-1/2' : 'max-w-18',
              )}
            >
              {label}
            </span>
          )}
        </p>
        {showsMarks && (
          <p className="flex h-4 items-center gap-1.5">
            {entry.favorite && <Heart aria-hidden className="size-3 fill-current text-heart" />}
            {entry.rating !== null && <StarRating readOnly value={entry.rating} />}
          </p>
        )}
      </div>
    </div>
  )
}

function isMarked({ favorite, rating }: ArtifactEntry): boolean {
  return favorite || rating !== null
}

function heightWithMarks(entry: ArtifactEntry): number {
  return isMarked(entry) ? LINE_HEIGHT_WITH_MARKS : LINE_HEIGHT
}

/** The personal library comes first. */
function groupByLibrary(
  entries: readonly ArtifactEntry[],
  libraries: readonly Library[],
): LibraryGroup[] {
  if (libraries.length <= 1) {
    return [{ id: PERSONAL_LIBRARY_ID, name: 'Items', isReadOnly: false, entries: [...entries] }]
  }
  const byLibrary = Map.groupBy(entries, ({ data }) => data.libraryId)
  return [...byLibrary]
    .map(([id, entries]) => {
      const library = libraries.find((library) => library.id === id)
      const isReadOnly = !library || library.role === 'reader'
      return { id, name: library?.name ?? 'Another library', isReadOnly, entries }
    })
    .sort(
      (a, b) =>
        Number(b.id === PERSONAL_LIBRARY_ID) - Number(a.id === PERSONAL_LIBRARY_ID) ||
        a.name.localeCompare(b.name),
    )
}
