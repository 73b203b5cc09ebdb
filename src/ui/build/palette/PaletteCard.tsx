import { GripVertical } from 'lucide-react'
import { Badge } from '../../foundation/controls/Badge.tsx'
import { isForControl } from '../../foundation/controls/isForControl.ts'
import { Popover, PopoverContent, PopoverTrigger } from '../../foundation/controls/Popover.tsx'
import { RowControls, useRowTabIndex } from '../../foundation/controls/rowControls.ts'
import { useTakeHold } from '../../foundation/dragging/DragArea.tsx'
import { useRovingRow } from '../../foundation/table/RovingRows.tsx'
import type { ArtifactEntry } from '../../library/entries/entries.ts'
import { getEntryIcon } from '../../library/entries/itemIcons.ts'
import { PromptKindBadge } from '../../library/ItemBadges.tsx'
import { LibraryMark } from '../../library/LibraryBadge.tsx'
import { MarkdownBeginning } from '../../markdown/MarkdownBeginning.tsx'
import { MarkdownView } from '../../markdown/MarkdownView.tsx'
import type { DraggedCard } from '../canvas/dragOntoCanvas.ts'
import { promptFirstLine } from './candidates.ts'

interface PaletteCardProps {
  entry: ArtifactEntry
  /** Puts it at the end of the canvas. */
  onAdd: () => void
}

/** Something that can be dragged onto the canvas, or added by a double click or Enter. */
export function PaletteCard({ entry, onAdd }: PaletteCardProps) {
  const { kind, id, name } = entry
  const takeHold = useTakeHold<DraggedCard>()
  const roving = useRovingRow(entry.key)
  return (
    // biome-ignore lint/a11y/useSemanticElements: no fields are grouped here
    <div
      role="group"
      aria-label={name}
      onPointerDown={(event) => takeHold(event, { name, from: 'palette', kind, id })}
      onDoubleClick={(event) => isForControl(event) || onAdd()}
      className="group/entry relative flex cursor-grab gap-1.5 rounded-row px-2 py-2 select-none hover:bg-hover data-dragging:opacity-40"
      {...roving}
    >
      {/* A finger scrolls the list everywhere else. */}
      <span className="-my-2 -mr-1 -ml-2 touch-none px-1 py-3">
        <GripVertical aria-hidden className="size-3.5 text-control" />
      </span>
      <div className="min-w-0 flex-1">
        <RowControls value={roving.tabIndex}>
          <div className="flex items-center gap-2">
            <button
              dir="auto"
              type="button"
              data-for-row
              tabIndex={-1}
              // The pointer adds by a double click, so that a drag can begin here.
              onClick={(event) => event.detail === 0 && onAdd()}
              className="min-w-0 flex-1 cursor-grab truncate text-left font-medium"
            >
              {name}
            </button>
            <LibraryMark libraryId={entry.data.libraryId} />
            <EntryMark entry={entry} />
          </div>
          <EntryText entry={entry} />
        </RowControls>
      </div>
    </div>
  )
}

/** Where there is little room, an icon: the name counts more. */
function EntryMark({ entry }: { entry: ArtifactEntry }) {
  const Icon = getEntryIcon(entry)
  return (
    <>
      <Icon aria-hidden className="size-3.5 text-text-2 @min-[300px]/palette:hidden" />
      <span className="flex @max-[300px]/palette:sr-only">
        {entry.kind === 'block' ? (
          <Badge variant="secondary">{entry.type}</Badge>
        ) : (
          <PromptKindBadge prompt={entry.data} />
        )}
      </span>
    </>
  )
}

const TEXT = 'line-clamp-2 text-small leading-4.5 text-text-2 select-none'

function EntryText({ entry }: { entry: ArtifactEntry }) {
  const tabIndex = useRowTabIndex()
  if (entry.kind === 'prompt') {
    const line = promptFirstLine(entry.data)
    return line && <p className={TEXT}>{line}</p>
  }
  const { name, data } = entry
  return (
    <>
      <MarkdownBeginning item={data} className={TEXT} />
      <Popover>
        {/* Over the end of the text, on the same ground. */}
        <span className="absolute right-2 bottom-2 flex bg-surface opacity-0 group-focus-within/entry:opacity-100 group-hover/entry:opacity-100 has-data-[state=open]:opacity-100 pointer-coarse:opacity-100">
          <PopoverTrigger
            aria-label={`Preview ${name}`}
            title="Preview"
            tabIndex={tabIndex}
            className="pl-2 text-small leading-4.5 text-accent group-hover/entry:bg-hover hover:underline"
          >
            more…
          </PopoverTrigger>
        </span>
        <PopoverContent
          aria-label={name}
          className="max-h-[min(28rem,var(--radix-popover-content-available-height))] w-90 cursor-auto select-text"
        >
          <h3 className="mb-2 font-medium wrap-anywhere">{name}</h3>
          <MarkdownView text={data.content} keepBlankLines compact />
        </PopoverContent>
      </Popover>
    </>
  )
}
