/*
 * Draws the chain of folders from the root down to the one being shown, as buttons with arrows
 * between them. The folders come from the app's data and the current id from the caller, so
 * nothing is kept here. A click hands the step's id to the caller, and the same id marks the
 * button as a drop target.
 */
import { ChevronRight } from 'lucide-react'
import { Fragment } from 'react'
import { cn } from '../foundation/controls/cn.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { folderAncestorIds, resolveFolderPath } from '../library/entries/folderTree.ts'
import { dropTarget } from '../library/folders/FilingArea.tsx'
import { LibraryMark } from '../library/LibraryBadge.tsx'

interface BreadcrumbProps {
  /**
   * Null stands for the root, the step labelled "All Files".
   */
  folderId: string | null
  onNavigate: (folderId: string | null) => void
}

/** The way down to a folder. Something dropped on a step of it goes there. */
export function Breadcrumb({ folderId, onNavigate }: BreadcrumbProps) {
  const { folders } = useAppData()
  // Ordered from the outermost folder inwards. When it is empty, "All Files" is the current step
  // and there is no library mark, since that is taken from the first folder on the path.
  const path = resolveFolderPath(folders, folderAncestorIds(folders, folderId))

  return (
    <nav aria-label="Folder" className="-ml-2 flex min-w-0 flex-wrap items-center">
      <Crumb
        label="All Files"
        folderId={null}
        isActive={path.length === 0}
        onClick={() => onNavigate(null)}
      />
      {path.map(({ id, name }) => (
        <Fragment key={id}>
          <ChevronRight aria-hidden className="size-3.5 text-text-3" />
          <Crumb
            label={name}
            folderId={id}
            isActive={id === folderId}
            onClick={() => onNavigate(id)}
          />
        </Fragment>
      ))}
      {path[0] && <LibraryMark libraryId={path[0].libraryId} />}
    </nav>
  )
}

interface CrumbProps {
  label: string
  folderId: string | null
  isActive: boolean
  onClick: () => void
}

function Crumb({ label, folderId, isActive, onClick }: CrumbProps) {
  return (
    <button
      dir="auto"
      type="button"
      title={label}
      aria-current={isActive ? 'location' : undefined}
      onClick={onClick}
      className={cn(
        'h-7 max-w-55 truncate rounded-row px-2 data-drop-over:bg-tint data-drop-over:text-text data-drop-over:ring-1 data-drop-over:ring-accent data-drop-over:ring-inset',
        isActive ? 'font-medium' : 'text-text-3 hover:bg-hover hover:text-text',
      )}
      {...dropTarget(folderId)}
    >
      {label}
    </button>
  )
}
