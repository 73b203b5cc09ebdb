import { Button } from '../foundation/controls/Button.tsx'
import { useAppFilters } from '../foundation/state/useAppFilters.tsx'

/** For a list that is empty: what is looked for may lie outside the folder that it is limited to. */
export function AllFoldersButton() {
  const { activeFolderId, selectFolder } = useAppFilters()
  if (activeFolderId === null) return null
  return (
    <Button variant="outline" size="sm" onClick={() => selectFolder(null)}>
      Look in all folders
    </Button>
  )
}
