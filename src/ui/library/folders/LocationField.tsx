import { useId } from 'react'
import { FieldError } from '../../foundation/controls/FieldError.tsx'
import { Label } from '../../foundation/controls/Label.tsx'
import type { Place } from '../../foundation/state/appFilters.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { folderPathLabel } from '../entries/folderTree.ts'
import { SearchSelect } from '../SearchSelect.tsx'
import { sortedFolders } from './FolderSelect.tsx'

interface LocationFieldProps {
  place: Place
  onChange: (place: Place) => void
  /** What lies in no folder has only a library to choose. */
  withFolders?: boolean
}

/** Says and changes where a new item goes. It names the library wherever there are several. */
export function LocationField({ place, onChange, withFolders = true }: LocationFieldProps) {
  const lists = useAppData()
  const { libraries, moveTargets, getLibrary, libraryName } = useLibraries()
  const id = useId()
  const folders = withFolders ? lists.folders : []
  // The sidebar's folder says which library is meant.
  const folderId = withFolders ? place.folderId : null
  const hasSeveral = libraries.length > 1
  const library = getLibrary(place.libraryId)
  const folder = folders.find(
    ({ id, libraryId }) => id === folderId && libraryId === place.libraryId,
  )
  // Either may go elsewhere while a form names it; the libraries are known a moment later.
  const isLibraryGone = libraries.length > 0 && !library
  const isGone = isLibraryGone || (folderId !== null && !folder)
  if (!hasSeveral && !withFolders && !isGone) return null

  function labelOf(libraryId: string, path: string | null) {
    if (!hasSeveral) return path ?? 'My Files (no folder)'
    const name = libraryName(libraryId)
    if (path) return `${name} / ${path}`
    return withFolders ? `${name} (no folder)` : name
  }
  const choices = () =>
    (libraries.length > 0 ? moveTargets.map(({ id }) => id) : [place.libraryId]).flatMap(
      (libraryId) => [
        { id: libraryId, label: labelOf(libraryId, null) },
        ...sortedFolders(folders)
          .filter((folder) => folder.libraryId === libraryId)
          .map(({ id, label }) => ({ id, label: labelOf(libraryId, label) })),
      ],
    )
  function choose(id: string | null) {
    const folder = folders.find((folder) => folder.id === id)
    if (folder) onChange({ libraryId: folder.libraryId, folderId: folder.id })
    else if (id) onChange({ libraryId: id, folderId: null })
  }
  return (
    <div className="flex flex-col gap-1.5">
      <Label htmlFor={id}>Location</Label>
      <SearchSelect
        id={id}
        noun={withFolders ? 'Folders' : 'Libraries'}
        value={folderId ?? place.libraryId}
        label={
          isGone
            ? ''
            : labelOf(place.libraryId, folder ? folderPathLabel(folders, folder.id) : null)
        }
        placeholder="Choose a place"
        choices={choices}
        onChange={choose}
      />
      <FieldError>
        {isGone &&
          `This ${isLibraryGone ? 'library' : 'folder'} isn’t here any more. Choose another place.`}
      </FieldError>
      {!isGone && library?.kind === 'team' && (
        <p className="text-caption text-text-3">Everyone in {library.name} will see it.</p>
      )}
    </div>
  )
}
