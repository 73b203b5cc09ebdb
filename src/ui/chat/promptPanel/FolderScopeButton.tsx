import { ChevronDown, ChevronRight, Folder, FolderOpen } from 'lucide-react'
import { Fragment, useState } from 'react'
import { cn } from '../../foundation/controls/cn.ts'
import { IconButton } from '../../foundation/controls/IconButton.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '../../foundation/controls/Popover.tsx'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import {
  folderAncestorIds,
  folderPathLabel,
  resolveFolderPath,
} from '../../library/entries/folderTree.ts'
import type { FolderScope } from './panelChoices.ts'

interface FolderScopeProps {
  scope: FolderScope
  onChange: (scope: FolderScope) => void
}

const ROW =
  'flex min-w-0 flex-1 cursor-pointer items-center gap-1.5 rounded-row px-2 py-1 text-left hover:bg-hover aria-pressed:bg-press'

/** Narrows the panel to one folder and all below it. */
export function FolderScopeButton({ scope, onChange }: FolderScopeProps) {
  const { folders } = useAppData()
  const [isOpen, setOpen] = useState(false)
  const label = scope === null ? 'All Files' : folderPathLabel(folders, scope)
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger
        title={label}
        className="flex h-8 min-w-0 cursor-pointer items-center gap-1.5 rounded-row px-2 hover:bg-hover"
      >
        <FolderOpen aria-hidden className="text-text-3" />
        <span dir="auto" className="truncate">
          {label}
        </span>
        <ChevronDown aria-hidden className="size-3.5 text-text-3" />
      </PopoverTrigger>
      <PopoverContent align="start" className="w-72 p-1.5">
        <FolderScopePicker
          scope={scope}
          onChange={(next) => {
            onChange(next)
            setOpen(false)
          }}
        />
      </PopoverContent>
    </Popover>
  )
}

/** One level of folders at a time. */
function FolderScopePicker({ scope, onChange }: FolderScopeProps) {
  const { folders } = useAppData()
  const [viewed, setViewed] = useState<string | null>(null)
  const below = (id: string | null) =>
    folders.filter((folder) => folder.parentId === id).sort((a, b) => a.name.localeCompare(b.name))
  const level = below(viewed)
  const path = resolveFolderPath(folders, folderAncestorIds(folders, viewed))

  return (
    <>
      {viewed === null ? (
        <>
          <button
            type="button"
            aria-pressed={scope === null}
            className={cn(ROW, 'w-full')}
            onClick={() => onChange(null)}
          >
            <FolderOpen aria-hidden className="text-text-3" />
            All Files
          </button>
          {level.length > 0 && <hr className="my-1" />}
        </>
      ) : (
        <nav aria-label="Folders above" className="flex flex-wrap items-center gap-0.5 px-2 pb-1">
          <button type="button" className="text-accent" onClick={() => setViewed(null)}>
            All Files
          </button>
          {path.map(({ id, name }) => (
            <Fragment key={id}>
              <ChevronRight aria-hidden className="size-3 text-text-3" />
              {id === viewed ? (
                <span>{name}</span>
              ) : (
                <button type="button" className="text-accent" onClick={() => setViewed(id)}>
                  {name}
                </button>
              )}
            </Fragment>
          ))}
        </nav>
      )}
      {level.map(({ id, name }) => (
        <div key={id} className="flex items-center">
          <button
            type="button"
            title={name}
            aria-pressed={scope === id}
            className={ROW}
            onClick={() => onChange(id)}
          >
            <Folder aria-hidden className="text-text-3" />
            <span dir="auto" className="truncate">
              {name}
            </span>
          </button>
          {below(id).length > 0 && (
            <IconButton label={`Open ${name}`} size="icon-row" onClick={() => setViewed(id)}>
              <ChevronRight aria-hidden />
            </IconButton>
          )}
        </div>
      ))}
      {viewed !== null && level.length === 0 && (
        <p className="px-2 py-1 text-text-3">No subfolders here.</p>
      )}
    </>
  )
}
