import { Folder as FolderIcon } from 'lucide-react'
import { type ReactNode, useRef } from 'react'
import type { Folder } from '../../../shared/items.ts'
import { DragArea, type Point } from '../../foundation/dragging/DragArea.tsx'
import type { ArtifactEntry } from '../entries/entries.ts'
import { getEntryIcon } from '../entries/itemIcons.ts'

export type SingleFileable =
  { type: 'item'; entry: ArtifactEntry } | { type: 'folder'; folder: Folder }

/** What can be dragged into a folder: one thing, or all that is selected. */
export type Fileable =
  | SingleFileable
  | { type: 'selection'; entries: readonly ArtifactEntry[]; folders: readonly Folder[] }

/** A place to drop it; without a folder, the top of a library. */
export interface DropPlace {
  folderId: string | null
  libraryId: string | null
}

/** Marks an element as a place; while something is held over it, it has `data-drop-over`. */
export function dropTarget(folderId: string | null, libraryId: string | null = null) {
  return { 'data-drop-folder': folderId ?? '', 'data-drop-library': libraryId ?? '' }
}

interface FilingAreaProps {
  onDrop: (dragged: Fileable, place: DropPlace) => void
  children: ReactNode
}

/** Within it, items and folders can be dragged onto what `dropTarget` marks. */
export function FilingArea({ onDrop, children }: FilingAreaProps) {
  const area = useRef<HTMLDivElement>(null)
  const marked = useRef<HTMLElement | null>(null)
  /** Where the pointer was then. */
  const markedAt = useRef<Point | null>(null)

  function targetAt({ x, y }: Point): HTMLElement | null {
    const target = document.elementFromPoint(x, y)?.closest<HTMLElement>('[data-drop-folder]')
    return target && area.current?.contains(target) ? target : null
  }
  return (
    <div ref={area} className="contents">
      <DragArea<Fileable>
        preview={previewOf}
        markLanding={(_, point) => {
          const target = point && targetAt(point)
          markedAt.current = point
          if (target === marked.current) return
          marked.current?.removeAttribute('data-drop-over')
          target?.setAttribute('data-drop-over', '')
          marked.current = target
        }}
        onDrop={(dragged, point) => {
          const target = targetAt(point)
          const { x, y } = markedAt.current ?? {}
          // Under a pointer that rests, a place may go, and the next one move there.
          const hasSlid = point.x === x && point.y === y && target !== marked.current
          if (target && !hasSlid) onDrop(dragged, placeOf(target))
        }}
      >
        {children}
      </DragArea>
    </div>
  )
}

function placeOf({ dataset }: HTMLElement): DropPlace {
  return { folderId: dataset.dropFolder || null, libraryId: dataset.dropLibrary || null }
}

function previewOf(dragged: Fileable) {
  switch (dragged.type) {
    case 'item':
      return { name: dragged.entry.name, icon: getEntryIcon(dragged.entry) }
    case 'folder':
      return { name: dragged.folder.name, icon: FolderIcon }
    case 'selection':
      return { name: `${dragged.entries.length + dragged.folders.length} items` }
  }
}
