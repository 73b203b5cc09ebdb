import type { Folder } from '../../../shared/items.ts'
import { cachedPer } from '../../foundation/longLists/cachedPer.ts'
import { compareText } from '../../foundation/textOrder.ts'
import { folderPathLabel } from '../entries/folderTree.ts'
import { SearchSelect } from '../SearchSelect.tsx'

interface FolderSelectProps {
  id: string
  folders: readonly Folder[]
  value: string | null
  onChange: (folderId: string | null) => void
  /** Offers only this library's folders. */
  libraryId: string
  /** The words for no folder. */
  rootLabel: string
}

export function FolderSelect({
  id,
  folders,
  value,
  onChange,
  libraryId,
  rootLabel,
}: FolderSelectProps) {
  // It may be deleted elsewhere while a form names it: then another has to be chosen.
  const isGone = value !== null && !folders.some(({ id }) => id === value)
  return (
    <SearchSelect
      id={id}
      noun="Folders"
      value={value}
      label={value === null ? rootLabel : isGone ? '' : folderPathLabel(folders, value)}
      placeholder="This folder was deleted"
      choices={() => [
        { id: null, label: rootLabel },
        ...sortedFolders(folders).filter((it) => it.libraryId === libraryId),
      ]}
      onChange={onChange}
    />
  )
}

/** By their whole paths. */
export const sortedFolders = cachedPer((folders: readonly Folder[]) =>
  folders
    .map(({ id, libraryId }) => ({ id, libraryId, label: folderPathLabel(folders, id) }))
    .sort((a, b) => compareText(a.label, b.label)),
)
