import { focusBefore } from '../../foundation/controls/keepFocus.ts'
import { useAppFilters } from '../../foundation/state/useAppFilters.tsx'

/** Why cards are missing: what was picked in the sidebar for another screen holds here too. */
export function SidebarFilterNote({ isSet }: { isSet: boolean }) {
  const { activeFolderId, activeLibraryId, activeTags, changeFilters, ...marks } = useAppFilters()
  const hasMarks = marks.favoriteOnly || marks.minRating !== null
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
          changeFilters({
            activeFolderId: null,
            ...(hasLibrary && { activeLibraryId: null }),
            activeTags: new Set(),
            favoriteOnly: false,
            minRating: null,
          })
        }}
        className="rounded-chip font-medium text-accent hover:underline"
      >
        Show all
      </button>
    </p>
  )
}
