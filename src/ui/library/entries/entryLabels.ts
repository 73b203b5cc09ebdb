/*
 * Turns an entry into the texts that people read: its kind, library, place and a tooltip of
 * several lines. The tooltip is put together from the kind and place labels here, so a change to
 * either shows up in it too.
 */
import type { Folder } from '../../../shared/items.ts'
import { promptKindLabel } from '../../../shared/text/categories.ts'
import { counted } from '../../../shared/text/counted.ts'
import { dateLabel } from '../../foundation/dates.ts'
import type { ArtifactEntry } from './entries.ts'
import { placeLabel } from './folderTree.ts'

export const NO_CATEGORY_LABEL = 'No category'

export function kindLabel(entry: ArtifactEntry): string {
  return entry.kind === 'block' ? 'Block' : promptKindLabel(entry.data)
}

export function libraryLabel(entry: ArtifactEntry): string {
  // Only a missing name falls back; entries fresh from `blockToEntry` or `promptToEntry` have
  // none.
  return entry.libraryName ?? 'Personal'
}

/** Where an entry lies: the whole path, or with `short` the folder's own name. */
export function entryLocationLabel(
  entry: ArtifactEntry,
  folders: readonly Folder[],
  short = false,
): string {
  return placeLabel(folders, entry.data.libraryId, entry.folderId, short)
}

/**
 * A part that isn't mentioned is shown, and so are all three when the whole object is left out.
 */
interface TooltipParts {
  showFavoriteRating?: boolean
  showTags?: boolean
  showVersionCount?: boolean
}

/** All that a row or tile may have no room for. */
export function entryTooltipText(
  entry: ArtifactEntry,
  folders: readonly Folder[],
  { showFavoriteRating = true, showTags = true, showVersionCount = true }: TooltipParts = {},
): string {
  const isBlock = entry.kind === 'block'
  const lines = [
    entry.name,
    `Kind: ${kindLabel(entry)}`,
    isBlock ? `Type: ${entry.type}` : `Category: ${entry.type || NO_CATEGORY_LABEL}`,
  ]
  // Without tags the join gives an empty text, and the dash takes its place.
  if (showTags) lines.push(`Tags: ${entry.tags.join(', ') || '—'}`)
  lines.push(`Location: ${entryLocationLabel(entry, folders)}`)
  if (showFavoriteRating) {
    lines.push(`Favorite: ${entry.favorite ? 'Yes' : 'No'}`)
    // Compares with null, so a rating of 0 would read "0 of 5 stars", not "Unrated".
    lines.push(`Rating: ${entry.rating === null ? 'Unrated' : `${entry.rating} of 5 stars`}`)
  }
  lines.push(`Created: ${dateLabel(entry.createdAt)}`, `Modified: ${dateLabel(entry.updatedAt)}`)
  if (showVersionCount) lines.push(`Versions: ${entry.versionCount}`)
  // Only block entries have `usedByCount`, and this check lets TypeScript see that. A count of 1
  // reads "1 prompt".
  if (isBlock) {
    lines.push(`Used By: ${counted(entry.usedByCount, 'prompt')}`)
  }
  return lines.join('\n')
}
