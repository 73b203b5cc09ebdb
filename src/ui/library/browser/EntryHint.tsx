/*
 * Supplies the hint text for the row or tile under a given key. NameHint watches the area and asks
 * textOf, which looks among the page's entries first and then among the folders.
 */
import type { RefObject } from 'react'
import { useFolders } from '../../foundation/state/useAppData.tsx'
import { useFeature } from '../../foundation/state/useSettings.tsx'
import { NameHint } from '../../foundation/table/NameHint.tsx'
import { entryKey } from '../entries/entries.ts'
import { entryTooltipText } from '../entries/entryLabels.ts'
import { folderTooltipText } from '../entries/folderTree.ts'
import { folderSelectionKey } from '../entries/selection.ts'
import type { ColumnKey } from './columns.ts'
import type { ArtifactListState } from './useArtifactListState.ts'

interface EntryHintProps {
  area: RefObject<HTMLElement | null>
  list: ArtifactListState
}

/** All that the rows and tiles of a list may have no room for. */
export function EntryHint({ area, list }: EntryHintProps) {
  const folders = useFolders()
  const showTags = useFeature('tags')
  const hasRatings = useFeature('favoritesRatings')
  const hasVersions = useFeature('versionHistory')
  // Tiles have no columns, so in tile view every column counts as shown.
  const isShown = (key: ColumnKey) => list.view === 'tile' || list.shownColumns.includes(key)

  function textOf(rowKey: string) {
    const entry = list.pageRows.find((entry) => entryKey(entry) === rowKey)
    if (entry) {
      // Both mark columns must be shown: with favorite shown and rating hidden, this is false.
      return entryTooltipText(entry, folders, {
        showFavoriteRating: hasRatings && isShown('favorite') && isShown('rating'),
        showTags,
        showVersionCount: hasVersions && isShown('versionCount'),
      })
    }
    // A key that no entry on the page has may be a folder's; if it is neither, the result is
    // undefined.
    const folder = folders.find((folder) => folderSelectionKey(folder) === rowKey)
    return folder && folderTooltipText(folder, folders)
  }
  return <NameHint area={area} textOf={textOf} />
}
