import { History, Pencil, X } from 'lucide-react'
import { useState } from 'react'
import { type ListedBlock, PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import { Badge } from '../foundation/controls/Badge.tsx'
import { IconButton } from '../foundation/controls/IconButton.tsx'
import { useLibraries } from '../foundation/state/useLibraries.tsx'
import { useFeature } from '../foundation/state/useSettings.tsx'
import { ItemAuthors } from '../items/AuthorNames.tsx'
import { BlockVersionHistoryDialog } from '../items/BlockVersionHistoryDialog.tsx'
import { TagLabel } from '../items/TagLabel.tsx'
import { TeamRatingSummary } from '../items/TeamRatingSummary.tsx'
import { blockToEntry } from '../library/entries/entries.ts'
import { useMarkEntry } from '../library/entries/useMarkEntry.ts'
import { FavoriteHeart } from '../library/FavoriteHeart.tsx'
import { LibraryBadge } from '../library/LibraryBadge.tsx'
import { StarRating } from '../library/StarRating.tsx'

interface BlockHeaderProps {
  block: ListedBlock
  onEdit: () => void
  onClose: () => void
}

/** A block's name, and all that is known of it besides its text. */
export function BlockHeader({ block, onEdit, onClose }: BlockHeaderProps) {
  const hasVersions = useFeature('versionHistory')
  const hasRatings = useFeature('favoritesRatings')
  const [showsHistory, setShowsHistory] = useState(false)
  return (
    <header className="flex shrink-0 flex-col gap-2 px-4 pt-3">
      <div className="flex h-8 items-center gap-0.5">
        <h2 title={block.name} className="mr-auto truncate text-title font-semibold">
          {block.name}
        </h2>
        {!block.unreadable && (
          <IconButton label="Edit block" hint="Edit" onClick={onEdit}>
            <Pencil aria-hidden />
          </IconButton>
        )}
        {hasVersions && (
          <IconButton label="Version history" hint="History" onClick={() => setShowsHistory(true)}>
            <History aria-hidden />
          </IconButton>
        )}
        <IconButton label="Close" onClick={onClose}>
          <X aria-hidden />
        </IconButton>
      </div>
      {hasRatings && <BlockMarks block={block} />}
      <BlockBadges block={block} />
      <ItemAuthors item={block} />
      <BlockVersionHistoryDialog
        block={showsHistory ? block : null}
        onClose={() => setShowsHistory(false)}
      />
    </header>
  )
}

function BlockMarks({ block }: { block: ListedBlock }) {
  const { toggleFavorite, setRating } = useMarkEntry()
  const entry = blockToEntry(block)
  return (
    <div className="flex flex-wrap items-center gap-2">
      <FavoriteHeart size="md" favorite={block.favorite} onToggle={() => toggleFavorite(entry)} />
      <span className="h-4 w-px bg-line-2" />
      <StarRating size="md" value={block.rating} onChange={(rating) => setRating(entry, rating)} />
      <TeamRatingSummary entityType="block" item={block} />
    </div>
  )
}

function BlockBadges({ block }: { block: ListedBlock }) {
  const { libraryName } = useLibraries()
  const hasTags = useFeature('tags')
  return (
    // However many tags there are, they leave room for the text.
    <div className="flex max-h-23 flex-wrap gap-1.5 overflow-y-auto">
      <Badge>{block.type}</Badge>
      {block.libraryId !== PERSONAL_LIBRARY_ID && (
        <LibraryBadge name={libraryName(block.libraryId)} />
      )}
      {hasTags &&
        block.tags.map((tag) => (
          <Badge key={tag} variant="secondary">
            <TagLabel tag={tag} />
          </Badge>
        ))}
    </div>
  )
}
