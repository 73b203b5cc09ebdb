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

interface ArtifactRowMiniProps {
  entry: ArtifactEntry
  /** In a card that is wide enough, where the name leaves room for it. */
  showsKind?: boolean
  /** Under the name stand its heart and its stars, where it has any. */
  showsMarks?: boolean
  /** A count or date at its end. */
  children?: ReactNode
}

/** An item in a list of Home, which opens it. */
export function ArtifactRowMini({
  entry,
  showsKind = false,
  showsMarks = false,
  children,
}: ArtifactRowMiniProps) {
  const { openItem } = useNavigation()
  const { kind, id, name, favorite, rating } = entry
  const Icon = getEntryIcon(entry)
  const hasMarks = showsMarks && (favorite || rating !== null)
  return (
    <button
      type="button"
      title={name}
      onClick={() => openItem(kind, id)}
      className={cn(
        'flex w-full items-start gap-2.5 rounded-row px-2 text-left hover:bg-hover focus-visible:-outline-offset-2',
        hasMarks ? 'py-0.75' : 'py-1.75',
      )}
      {...useRovingRow(entry.key)}
    >
      <Icon aria-hidden className="my-0.5 text-text-2" />
      <span className="min-w-0 flex-1">
        <span className="flex h-5 flex-wrap items-baseline gap-x-2 overflow-hidden">
          <span dir="auto" className="max-w-full grow truncate">
            {name}
          </span>
          {showsKind && (
            <span className="shrink-0 text-caption text-text-3 @max-[18rem]/widget:hidden">
              {kindLabel(entry)}
            </span>
          )}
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
      <LibraryMark libraryId={entry.data.libraryId} className="my-0.75" />
      {children}
    </button>
  )
}
