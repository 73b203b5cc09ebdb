import type { ComponentProps, ReactNode } from 'react'
import type { Block } from '../../shared/items.ts'
import { useFolders } from '../foundation/state/useAppData.tsx'
import { useAppFilters } from '../foundation/state/useAppFilters.tsx'
import { useLibraries } from '../foundation/state/useLibraries.tsx'
import { ListAndPaneGroup } from '../library/DetailPane.tsx'
import { placeLabel } from '../library/entries/folderTree.ts'
import { PaneWithNotes } from './PaneWithNotes.tsx'

/** What the pane has at first in the window's first size. */
const GOOD_PANE = 400

type Placed = Pick<Block, 'id' | 'libraryId' | 'folderId'>

interface ListWithPaneProps extends Omit<ComponentProps<typeof PaneWithNotes>, 'children'> {
  name: string
  item: Placed | null
  list: ReactNode
  pane: ReactNode
}

/** A list beside its detail pane; under the list, the comments on the open item. */
export function ListWithPane({ name, list, pane, ...notes }: ListWithPaneProps) {
  return (
    <ListAndPaneGroup
      name={name}
      firstWidth={firstPaneWidth()}
      maxList="80%"
      list={<PaneWithNotes {...notes}>{list}</PaneWithNotes>}
      pane={
        <div className="flex h-full flex-col">
          {notes.item && <OtherFolder item={notes.item} />}
          <div className="min-h-0 flex-1">{pane}</div>
        </div>
      }
    />
  )
}

/** The open item stays when another place is chosen, which may have one of the same name. */
function OtherFolder({ item: { libraryId, folderId } }: { item: Placed }) {
  const folders = useFolders()
  const { activeFolderId, activeLibraryId } = useAppFilters()
  const { libraryName } = useLibraries()
  const chosen = folders.find(({ id }) => id === activeFolderId)?.libraryId ?? activeLibraryId
  const isInLibrary = chosen === null || chosen === libraryId
  if (isInLibrary && (activeFolderId === null || folderId === activeFolderId)) return null
  return (
    <p className="border-b px-4 py-1.5 text-small text-text-2">
      Not in this {activeFolderId === null ? 'library' : 'folder'}. Location:{' '}
      {isInLibrary ? placeLabel(folders, libraryId, folderId) : libraryName(libraryId)}
    </p>
  )
}

/** A quarter of a wide window, and no more than a third of a narrow one. */
function firstPaneWidth(): number {
  return Math.max(window.innerWidth / 4, Math.min(GOOD_PANE, window.innerWidth / 3))
}
