import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useAppFilters } from '../../foundation/state/useAppFilters.tsx'

/**
 * The library whose variables count for an item: its own, or for one that isn't saved yet the
 * one that it will go into.
 */
export function useItemLibrary(
  /** As the lists have it now; null for a new one. */
  item: { libraryId: string } | null,
  /** Where a new item is to go. */
  folderId: string | null = null,
): string {
  const { folders } = useAppData()
  const { activeLibraryId } = useAppFilters()
  if (item) return item.libraryId
  const folder = folders.find(({ id }) => id === folderId)
  return folder?.libraryId ?? activeLibraryId ?? PERSONAL_LIBRARY_ID
}
