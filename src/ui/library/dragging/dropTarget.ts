/** A place to drop something; without a folder, the top of a library. */
export interface DropPlace {
  folderId: string | null
  libraryId: string | null
}

/** Marks an element as a place; while something is held over it, it has `data-drop-over`. */
export function dropTarget(folderId: string | null, libraryId: string | null = null) {
  return { 'data-drop-folder': folderId ?? '', 'data-drop-library': libraryId ?? '' }
}

/** The marked element of an area that lies in sight at a point. */
export function findDropTarget(
  area: Element | null,
  { x, y }: { x: number; y: number },
): HTMLElement | null {
  const target = document.elementFromPoint(x, y)?.closest<HTMLElement>('[data-drop-folder]')
  return target && area?.contains(target) ? target : null
}

export function placeOf({ dataset }: HTMLElement): DropPlace {
  return { folderId: dataset.dropFolder || null, libraryId: dataset.dropLibrary || null }
}
