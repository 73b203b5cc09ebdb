import { focusBefore } from '../../foundation/controls/keepFocus.ts'
import type { AppFilters } from '../../foundation/state/appFilters.ts'

interface SidebarFilterNoteProps {
  isSet: boolean
  filters: AppFilters
  onShowAll: () => void
}

/** Why cards are missing: what was picked in the sidebar for another screen holds here too. */
export function SidebarFilterNote({ isSet, filters, onShowAll }: SidebarFilterNoteProps) {
  const { activeFolderId, activeLibraryId, activeTags, favoriteOnly, minRating } = filters
  const hasMarks = favoriteOnly || minRating !== null
  // A set offers the prompts of its own library in any case.
  const hasLibrary = !isSet && activeLibraryId !== null
  if (activeFolderId === null && !hasLibrary && activeTags.size === 0 && !hasMarks) return null
  return (
    <p className="flex flex-wrap gap-x-1.5 text-caption text-text-3">
      Filtered in the sidebar
      <button
        type="button"
        onClick={({ currentTarget }) => {
          focusBefore(currentTarget)
          onShowAll()
        }}
        className="rounded-chip font-medium text-accent hover:underline"
      >
        Show all
      </button>
    </p>
  )
}
