import { ChevronRight, Folder as FolderIcon, User, Users } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import type { LibraryOverviewEntry } from '../../../shared/schemas/libraries.ts'
import { cn } from '../../foundation/controls/cn.ts'
import { LibrarySyncIndicator } from '../../foundation/controls/LibrarySyncIndicator.tsx'
import { useTakeHold } from '../../foundation/dragging/DragArea.tsx'
import { ActionContextMenu } from '../../library/ActionContextMenu.tsx'
import type { MenuAction } from '../../library/contracts.ts'
import { dropTarget, type Fileable } from '../../library/folders/FilingArea.tsx'
import type { FolderTreeRow } from './folderTreeRows.ts'

export const NAV_ROW_HEIGHT = 26
const DEPTH_INDENT = 14
/** Below these levels each one counts for less, so that its name keeps some room. */
const WIDE_LEVELS = 5
const DEEP_INDENT = 3

interface NavRowProps {
  isActive: boolean
  onToggle: () => void
  onSelect: () => void
  menu: readonly MenuAction[]
}

interface TopNavRowProps extends NavRowProps {
  /** Null while the personal library is the only one. */
  library: LibraryOverviewEntry | null
  isOpen: boolean
}

/** The row above a library's folders. A folder dropped on it goes to the top of that library. */
export function TopNavRow({ library, ...props }: TopNavRowProps) {
  const { id, name, kind } = library?.library ?? { id: PERSONAL_LIBRARY_ID, name: 'Folders' }
  return (
    <NavRow
      place={dropTarget(null, id)}
      name={name}
      icon={library && (kind === 'team' ? <Users aria-hidden /> : <User aria-hidden />)}
      {...props}
    >
      {library && kind === 'team' && <LibrarySyncIndicator entry={library} className="mr-2" />}
    </NavRow>
  )
}

interface FolderNavRowProps extends NavRowProps {
  row: Extract<FolderTreeRow, { shows: 'folder' }>
}

export function FolderNavRow({ row, ...props }: FolderNavRowProps) {
  const { folder, depth, hasChildren, isOpen } = row
  const takeHold = useTakeHold<Fileable>()
  return (
    <NavRow
      place={dropTarget(folder.id, folder.libraryId)}
      onPointerDown={(event) => takeHold(event, { type: 'folder', folder })}
      name={folder.name}
      icon={<FolderIcon aria-hidden />}
      depth={depth}
      hasChildren={hasChildren}
      isOpen={isOpen}
      {...props}
    />
  )
}

interface NavRowLayoutProps extends NavRowProps, Pick<ComponentProps<'div'>, 'onPointerDown'> {
  name: string
  icon: ReactNode
  isOpen: boolean
  /** What a folder that is dropped on it goes to. */
  place: ReturnType<typeof dropTarget>
  depth?: number
  hasChildren?: boolean
  children?: ReactNode
}

function NavRow({
  name,
  icon,
  isOpen,
  isActive,
  place,
  onToggle,
  onSelect,
  menu,
  depth = 0,
  hasChildren = true,
  onPointerDown,
  children,
}: NavRowLayoutProps) {
  return (
    <ActionContextMenu actions={menu}>
      <div
        onPointerDown={onPointerDown}
        style={{ height: NAV_ROW_HEIGHT, paddingLeft: 8 + indentAt(depth) }}
        className={cn(
          'flex items-center rounded-row text-text-2 hover:bg-hover hover:text-text data-dragging:opacity-40',
          isActive && 'bg-press font-medium text-text hover:bg-press',
          'data-drop-over:bg-tint data-drop-over:ring-1 data-drop-over:ring-accent data-drop-over:ring-inset',
        )}
        {...place}
      >
        <button
          type="button"
          aria-label={`${isOpen ? 'Collapse' : 'Expand'} ${name}`}
          onClick={onToggle}
          className={cn('-ml-1 flex h-full items-center px-1', !hasChildren && 'invisible')}
        >
          <ChevronRight aria-hidden className={cn('size-3.5 text-text-3', isOpen && 'rotate-90')} />
        </button>
        <button
          type="button"
          title={name}
          aria-current={isActive || undefined}
          onClick={onSelect}
          className="flex h-full min-w-0 flex-1 items-center gap-1.5 pr-2"
          data-for-row
        >
          {icon}
          <span dir="auto" className="truncate">
            {name}
          </span>
        </button>
        {children}
      </div>
    </ActionContextMenu>
  )
}

function indentAt(depth: number): number {
  const wide = Math.min(depth, WIDE_LEVELS)
  return wide * DEPTH_INDENT + (depth - wide) * DEEP_INDENT
}
