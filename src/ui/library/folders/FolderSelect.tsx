import { ChevronDown } from 'lucide-react'
import { type KeyboardEvent, useState } from 'react'
import type { Folder } from '../../../shared/items.ts'
import { Popover, PopoverContent, PopoverTrigger } from '../../foundation/controls/Popover.tsx'
import { cachedPer } from '../../foundation/longLists/cachedPer.ts'
import { compareText } from '../../foundation/textOrder.ts'
import { folderPathLabel } from '../entries/folderTree.ts'
import { FolderChoices } from './FolderChoices.tsx'

interface FolderSelectProps {
  id: string
  folders: readonly Folder[]
  value: string | null
  onChange: (folderId: string | null) => void
  /** Offers only this library's folders. */
  libraryId?: string | null
  /** The words for no folder. */
  rootLabel?: string
}

/** A select that stays quick with thousands of folders, and finds one by its name. */
export function FolderSelect({
  id,
  folders,
  value,
  onChange,
  libraryId = null,
  rootLabel = 'My Files (no folder)',
}: FolderSelectProps) {
  const [open, setOpen] = useState(false)
  const label = value === null ? rootLabel : folderPathLabel(folders, value)
  const choices = () => [
    { id: null, label: rootLabel },
    ...sortedChoices(folders).filter((it) => libraryId === null || it.libraryId === libraryId),
  ]

  function openWithArrow(event: KeyboardEvent) {
    if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return
    event.preventDefault()
    setOpen(true)
  }

  return (
    // Modal, or in a dialog the wheel would not scroll it.
    <Popover modal open={open} onOpenChange={setOpen}>
      <PopoverTrigger
        id={id}
        role="combobox"
        title={label}
        onKeyDown={openWithArrow}
        className="field flex h-9 w-full min-w-0 items-center justify-between gap-2 px-2.25 text-left"
      >
        <span className="truncate">{label}</span>
        <ChevronDown aria-hidden className="size-3.5 text-text-3" />
      </PopoverTrigger>
      <PopoverContent
        aria-label="Folders"
        align="start"
        className="w-(--radix-popover-trigger-width) p-1"
      >
        <FolderChoices
          choices={choices}
          value={value}
          onChoose={(folderId) => {
            onChange(folderId)
            setOpen(false)
          }}
        />
      </PopoverContent>
    </Popover>
  )
}

const sortedChoices = cachedPer((folders: readonly Folder[]) =>
  folders
    .map(({ id, libraryId }) => ({ id, libraryId, label: folderPathLabel(folders, id) }))
    .sort((a, b) => compareText(a.label, b.label)),
)
