import { ChevronRight, Folder as FolderIcon, ListFilter, Tag, TriangleAlert, X } from 'lucide-react'
import type { ReactNode } from 'react'
import type { Folder } from '../../shared/items.ts'
import { counted } from '../../shared/text/counted.ts'
import { Badge } from '../foundation/controls/Badge.tsx'
import { cn } from '../foundation/controls/cn.ts'
import { focusBefore } from '../foundation/controls/keepFocus.ts'
import { TagDot } from '../foundation/controls/TagDot.tsx'
import type { Icon } from '../foundation/Icon.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useAppFilters } from '../foundation/state/useAppFilters.tsx'
import { useLibraries } from '../foundation/state/useLibraries.tsx'
import { useFeature } from '../foundation/state/useSettings.tsx'
import { compareText } from '../foundation/textOrder.ts'
import { folderAncestorIds, resolveFolderPath } from './entries/folderTree.ts'
import { LibraryMark } from './LibraryBadge.tsx'

/** So many folders above the chosen one are named. */
const NAMED_ABOVE = 4

/**
 * What the sidebar has narrowed the lists to; nothing for what it hasn't. `withFolder` is
 * false for a screen that shows the folder's path itself.
 */
export function ActiveFilterBars({ withFolder = true }: { withFolder?: boolean }) {
  const { activeFolderId } = useAppFilters()
  const hasTags = useFeature('tags')
  return (
    <>
      {withFolder && activeFolderId !== null && <ActiveFolderFilterBar />}
      {hasTags && <ActiveTagFilterBar />}
      <ActiveUnresolvedFilterBar />
    </>
  )
}

/** The path down to the folder; each folder above it leads there, and "…" to those farther up. */
function ActiveFolderFilterBar() {
  const { folders } = useAppData()
  const { activeFolderId } = useAppFilters()
  const path = resolveFolderPath(folders, folderAncestorIds(folders, activeFolderId))
  const active = path.pop()
  const farther = path.at(-NAMED_ABOVE - 1)

  return (
    <FilterBar icon={FolderIcon} label="Filtered to">
      <span className="flex min-w-0 flex-1 items-center gap-1">
        {farther && (
          <PathStep folder={farther} className="shrink-0">
            …
          </PathStep>
        )}
        {path.slice(-NAMED_ABOVE).map((folder) => (
          <PathStep key={folder.id} folder={folder} className="truncate">
            {folder.name}
          </PathStep>
        ))}
        <strong
          dir="auto"
          title={active?.name}
          className="max-w-3/5 shrink-0 truncate font-strong text-text"
        >
          {active?.name}
        </strong>
        {active && <LibraryMark libraryId={active.libraryId} />}
      </span>
    </FilterBar>
  )
}

function PathStep(props: {
  folder: Pick<Folder, 'id' | 'name'>
  className: string
  children: ReactNode
}) {
  const { id, name } = props.folder
  const { selectFolder } = useAppFilters()
  return (
    <>
      <button
        dir="auto"
        type="button"
        title={name}
        aria-label={name}
        onClick={() => selectFolder(id)}
        className={cn('rounded-chip hover:text-text hover:underline', props.className)}
      >
        {props.children}
      </button>
      <ChevronRight aria-hidden className="size-3 shrink-0" />
    </>
  )
}

function ActiveTagFilterBar() {
  const { activeTags, handleRemoveTag } = useAppFilters()
  if (activeTags.size === 0) return null
  return (
    <FilterBar icon={Tag} label="Filtered to tags:">
      {[...activeTags].sort(compareText).map((tag) => (
        <FilterChip key={tag} label={tag} onRemove={() => handleRemoveTag(tag)}>
          <TagDot tag={tag} />
        </FilterChip>
      ))}
    </FilterBar>
  )
}

function ActiveUnresolvedFilterBar() {
  const { unresolvedOnly, changeFilters } = useAppFilters()
  if (!unresolvedOnly) return null
  return (
    <FilterBar icon={TriangleAlert} label="Filtered to:">
      <FilterChip
        label="Has unresolved variables"
        onRemove={() => changeFilters({ unresolvedOnly: false })}
      />
    </FilterBar>
  )
}

/** Names the filters of the sidebar that `ActiveFilterBars` doesn't. */
export function ActiveMarkFilterBar() {
  const { activeLibraryId: libraryId, favoriteOnly, minRating, changeFilters } = useAppFilters()
  const { libraryName } = useLibraries()
  if (libraryId === null && !favoriteOnly && minRating === null) return null
  return (
    <FilterBar icon={ListFilter} label="Filtered to:">
      {libraryId !== null && (
        <FilterChip
          label={libraryName(libraryId)}
          onRemove={() => changeFilters({ activeLibraryId: null })}
        />
      )}
      {favoriteOnly && (
        <FilterChip label="Favorites" onRemove={() => changeFilters({ favoriteOnly: false })} />
      )}
      {minRating !== null && (
        <FilterChip
          label={`${counted(minRating, 'star')}${minRating < 5 ? ' & up' : ''}`}
          onRemove={() => changeFilters({ minRating: null })}
        />
      )}
    </FilterBar>
  )
}

function FilterBar(props: { icon: Icon; label: string; children: ReactNode }) {
  return (
    <div className="mb-2 flex flex-wrap items-center gap-1.5 text-text-2">
      <props.icon aria-hidden className="size-3.5" />
      {props.label}
      {props.children}
    </div>
  )
}

function FilterChip(props: { label: string; onRemove: () => void; children?: ReactNode }) {
  return (
    <Badge variant="outline">
      {props.children}
      <span dir="auto" title={props.label} className="truncate text-text">
        {props.label}
      </span>
      <button
        type="button"
        aria-label={`Remove ${props.label} filter`}
        onClick={({ currentTarget }) => {
          focusBefore(currentTarget)
          props.onRemove()
        }}
        className="text-text-3 hover:text-text"
      >
        <X aria-hidden />
      </button>
    </Badge>
  )
}
