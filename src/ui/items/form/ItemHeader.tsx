import { History, Pencil, X } from 'lucide-react'
import type { ReactNode } from 'react'
import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { Badge } from '../../foundation/controls/Badge.tsx'
import { IconButton } from '../../foundation/controls/IconButton.tsx'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { useFeature } from '../../foundation/state/useSettings.tsx'
import type { ArtifactEntry } from '../../library/entries/entries.ts'
import { LibraryBadge } from '../../library/LibraryBadge.tsx'
import { ItemAuthors } from '../AuthorNames.tsx'
import { TagLabel } from '../TagLabel.tsx'
import { useOffersHistory } from '../versions/useOffersHistory.ts'
import { ItemMarks } from './ItemMarks.tsx'

interface ItemHeaderProps {
  entry: ArtifactEntry
  /** Left out where it can't be edited. */
  edit?: { label: string; hint: string; onSelect: () => void } | undefined
  onShowHistory: () => void
  onClose: () => void
  description?: ReactNode
  /** After the stars. */
  marks?: ReactNode
  /** Before the library and the tags, such as the item's type. */
  badges: ReactNode
  /** After the tags. */
  links?: ReactNode
  /** Below all that. */
  children?: ReactNode
}

/** The name of the item in a pane, and all that is known of it besides its text. */
export function ItemHeader({
  entry,
  edit,
  onShowHistory,
  onClose,
  description,
  marks,
  badges,
  links,
  children,
}: ItemHeaderProps) {
  const offersHistory = useOffersHistory()
  const hasTags = useFeature('tags')
  const { libraryName } = useLibraries()
  const { name, tags, data } = entry
  return (
    <>
      <div className="sticky top-0 z-1 flex shrink-0 items-center gap-0.5 bg-surface px-4 pt-3 low-pane:pr-2">
        <h2 dir="auto" title={name} className="mr-auto truncate text-title font-semibold">
          {name}
        </h2>
        {edit && (
          <IconButton label={edit.label} hint={edit.hint} onClick={edit.onSelect}>
            <Pencil aria-hidden />
          </IconButton>
        )}
        {offersHistory(data) && (
          <IconButton label="Version history" hint="History" onClick={onShowHistory}>
            <History aria-hidden />
          </IconButton>
        )}
        <IconButton label="Close" onClick={onClose}>
          <X aria-hidden />
        </IconButton>
      </div>
      <div className="flex shrink-0 flex-col gap-2 px-4 pt-1.5 low-pane:pr-2">
        {description}
        <ItemMarks entry={entry}>{marks}</ItemMarks>
        {/* However many tags there are, they leave room for the text. */}
        <div className="flex max-h-23 flex-wrap items-center gap-1.5 overflow-y-auto">
          {badges}
          {data.libraryId !== PERSONAL_LIBRARY_ID && (
            <LibraryBadge name={libraryName(data.libraryId)} />
          )}
          {hasTags &&
            tags.map((tag) => (
              <Badge key={tag} variant="secondary">
                <TagLabel tag={tag} />
              </Badge>
            ))}
          {links}
        </div>
        <ItemAuthors item={data} />
        {children}
      </div>
    </>
  )
}
