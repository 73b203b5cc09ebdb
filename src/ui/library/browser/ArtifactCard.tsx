/*
 * Draws one library entry as a tile: a line with check box, name, actions and heart, then badges
 * and location, then stars and tags, then the caller's body. It keeps no state: heart and stars
 * hand the whole entry to the functions from useMarkEntry, and two feature settings decide which
 * marks are drawn. The props it doesn't take out, such as selected, paneActive and the click
 * handlers, travel on to the tile.
 */
import type { ComponentProps, ReactNode } from 'react'
import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { Badge } from '../../foundation/controls/Badge.tsx'
import { CardTitle } from '../../foundation/controls/Card.tsx'
import { cn } from '../../foundation/controls/cn.ts'
import { TagDot } from '../../foundation/controls/TagDot.tsx'
import { useFeature } from '../../foundation/state/useSettings.tsx'
import { QUIET, QUIET_BUTTONS } from '../../foundation/table/quiet.ts'
import { type ArtifactEntry, entryKey } from '../entries/entries.ts'
import { libraryLabel } from '../entries/entryLabels.ts'
import { getEntryIcon } from '../entries/itemIcons.ts'
import { useMarkEntry } from '../entries/useMarkEntry.ts'
import { FavoriteHeart } from '../FavoriteHeart.tsx'
import { PromptKindBadge } from '../ItemBadges.tsx'
import { LibraryBadge } from '../LibraryBadge.tsx'
import { StarRating } from '../StarRating.tsx'
import type { EntryViewProps } from './ArtifactRow.tsx'
import { LocationLink } from './LocationLink.tsx'
import { RowActions } from './RowActions.tsx'
import { RowName } from './RowName.tsx'
import { Tile, TileCheckbox } from './Tile.tsx'

/**
 * Children are left out because the tile builds its own content; the body is the place where a
 * caller adds some.
 */
interface ArtifactCardProps extends EntryViewProps, Omit<ComponentProps<'div'>, 'children'> {
  /** Of its name, as a heading. */
  level: 2 | 3
  /**
   * Stands below the marks. EntryItem passes undefined when it has no renderBody, and then nothing
   * is drawn here.
   */
  body: ReactNode
}

/** A block or prompt as a tile. What it isn't asked for goes to the tile's element. */
export function ArtifactCard({
  entry,
  onToggleSelect,
  isHere,
  rowActions,
  level,
  body,
  className,
  ...props
}: ArtifactCardProps) {
  const { toggleFavorite } = useMarkEntry()
  // One setting rules both marks: when it is off, the heart and the stars go together.
  const showFavoriteRating = useFeature('favoritesRatings')
  const showTags = useFeature('tags')
  // A shared entry gets its library badge twice in the markup, and the container's width picks
  // one. At 700px the badge among the others shows; at 400px that one is hidden and the one at the
  // foot shows.
  const isShared = entry.data.libraryId !== PERSONAL_LIBRARY_ID

  // The check box reads selected from props without taking it out, as the tile needs it too.
  return (
    <Tile
      rowKey={entryKey(entry)}
      name={entry.name}
      className={cn('flex-col gap-2 p-3.5', className)}
      {...props}
    >
      <div className="flex h-5 items-center gap-2">
        <TileCheckbox
          icon={getEntryIcon(entry)}
          name={entry.name}
          selected={props.selected}
          onToggleSelect={onToggleSelect}
        />
        <CardTitle level={level} className="flex min-w-0 flex-1 text-text">
          <RowName name={entry.name} damaged={entry.data.unreadable} />
        </CardTitle>
        <span className={QUIET_BUTTONS}>
          <RowActions actions={rowActions} entry={entry} />
        </span>
        {showFavoriteRating && (
          <FavoriteHeart
            favorite={entry.favorite}
            onToggle={() => toggleFavorite(entry)}
            className={entry.favorite ? undefined : QUIET}
          />
        )}
      </div>
      <div className="flex min-w-0 flex-wrap items-center gap-2 text-caption">
        {entry.type && <Badge variant="secondary">{entry.type}</Badge>}
        {entry.kind === 'prompt' && <PromptKindBadge prompt={entry.data} />}
        {isShared && <LibraryBadge name={libraryLabel(entry)} className="@max-[560px]:hidden" />}
        <LocationLink entry={entry} isHere={isHere} className="text-text-3" />
      </div>
      <EntryMarks entry={entry} showRating={showFavoriteRating} showTags={showTags} />
      {body}
      {isShared && (
        <LibraryBadge name={libraryLabel(entry)} className="self-start @min-[560px]:hidden" />
      )}
    </Tile>
  )
}

interface EntryMarksProps {
  entry: ArtifactEntry
  /**
   * Tells whether ratings are in use, not whether this entry has one: an unrated entry still gets
   * its stars, to be rated with.
   */
  showRating: boolean
  showTags: boolean
}

/** The stars and the tags; of many tags, the first lines. The hint on its name has them all. */
function EntryMarks({ entry, showRating, showTags }: EntryMarksProps) {
  // Must stay above the early return, so that the same hooks run on every render.
  const { setRating } = useMarkEntry()
  const tags = showTags ? entry.tags : []
  // Without this an empty box would still take up a gap in the tile's column. With ratings on, the
  // stars are drawn even if there are no tags.
  if (!showRating && tags.length === 0) return null
  // The tags are inline blocks in a paragraph, so that they wrap like words and the clamp can cut
  // them after two lines. Each tag is its own key, so an entry's tags must differ.
  return (
    <div className="flex gap-3 text-caption">
      {showRating && (
        <StarRating
          value={entry.rating}
          onChange={(rating) => setRating(entry, rating)}
          className="mt-px shrink-0"
        />
      )}
      <p className="line-clamp-2">
        {tags.map((tag) => (
          <span dir="auto" key={tag} className="mr-3 inline-block max-w-full truncate align-top">
            <TagDot tag={tag} className="me-1" />
            {tag}
          </span>
        ))}
      </p>
    </div>
  )
}
