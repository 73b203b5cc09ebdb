/*
 * Draws one library item as a button that spans the whole list and opens the item when clicked.
 * With `showsKind` the button becomes a subgrid of the list, so its name part and its kind part
 * take column widths that all rows share; this needs a parent with the classes of `KIND_COLUMNS`.
 * Without it the two parts simply sit in a flex row.
 */
import { Heart } from 'lucide-react'
import type { ReactNode } from 'react'
import { cn } from '../../foundation/controls/cn.ts'
import { useNavigation } from '../../foundation/state/useNavigation.tsx'
import { useRovingRow } from '../../foundation/table/RovingRows.tsx'
import type { ArtifactEntry } from '../../library/entries/entries.ts'
import { kindLabel } from '../../library/entries/entryLabels.ts'
import { getEntryIcon } from '../../library/entries/itemIcons.ts'
import { LibraryMark } from '../../library/LibraryBadge.tsx'
import { StarRating } from '../../library/StarRating.tsx'

/**
 * With only an entry given, the row shows icon, name and library mark. The kind and the children
 * share the part at the right, the children last.
 */
interface ArtifactRowMiniProps {
  entry: ArtifactEntry
  /** In a list of `KIND_COLUMNS`. */
  showsKind?: boolean
  /** Under the name stand its heart and its stars, where it has any. */
  showsMarks?: boolean
  /** A count or date at its end. */
  children?: ReactNode
}

/** The kinds stand beside all names or none: where the longest name leaves room for them. */
export const KIND_COLUMNS = 'grid grid-cols-[minmax(0,max-content)_1fr] content-start'

/** An item in a list of Home, which opens it. */
export function ArtifactRowMini({
  entry,
  showsKind = false,
  showsMarks = false,
  children,
}: ArtifactRowMiniProps) {
  const { openItem } = useNavigation()
  const { kind, id, name, favorite, rating } = entry
  // Capitalized because JSX would take a lower-case tag for an HTML element.
  const Icon = getEntryIcon(entry)
  // Null means unrated, so the rating is compared with null rather than tested for truth. An item
  // without heart and rating gets no second line even when marks are wanted, and keeps the taller
  // padding of a row with one line.
  const hasMarks = showsMarks && (favorite || rating !== null)
  return (
    <button
      type="button"
      title={name}
      onClick={() => openItem(kind, id)}
      className={cn(
        'col-span-full flex w-full items-start rounded-row px-2 text-left hover:bg-hover focus-visible:-outline-offset-2',
        showsKind && 'grid grid-cols-subgrid',
        hasMarks ? 'py-0.75' : 'py-1.75',
      )}
      {...useRovingRow(entry.key)}
    >
      <span className="flex min-w-0 flex-1 items-start gap-2.5">
        <Icon aria-hidden className="my-0.5 text-text-2" />
        <span className="min-w-0">
          <span className="flex gap-2">
            <span dir="auto" className="truncate">
              {name}
            </span>
            <LibraryMark libraryId={entry.data.libraryId} className="my-0.75" />
          </span>
          {hasMarks && (
            <span className="flex h-4 flex-wrap items-center gap-x-1.5 gap-y-4 overflow-hidden">
              {favorite && (
                <Heart role="img" aria-label="Favorited" className="size-3 fill-heart text-heart" />
              )}
              {rating !== null && (
                <span role="img" aria-label={`${rating} of 5 stars`} className="flex">
                  <StarRating readOnly value={rating} />
                </span>
              )}
            </span>
          )}
        </span>
      </span>
      <span className="flex items-start gap-2.5">
        <span className="@container/kind flex-1 text-right text-caption leading-5 text-text-3">
          {showsKind && <span className="@max-[6rem]/kind:sr-only">{kindLabel(entry)}</span>}
        </span>
        {children}
      </span>
    </button>
  )
}
