import { Slot } from 'radix-ui'
import type { ComponentProps, ReactElement } from 'react'
import { useTakeHold } from '../foundation/dragging/DragArea.tsx'
import type { ArtifactEntry } from '../library/entries/entries.ts'
import type { Fileable } from '../library/folders/FilingArea.tsx'

interface DraggableEntryProps extends Omit<ComponentProps<typeof Slot.Root>, 'children'> {
  entry: ArtifactEntry
  children: ReactElement
}

/** Makes a row or tile of the list one that can be dragged into a folder. */
export function DraggableEntry({ entry, children, ...menuTrigger }: DraggableEntryProps) {
  const takeHold = useTakeHold<Fileable>()
  return (
    <Slot.Root
      onPointerDown={(event) => takeHold(event, { type: 'item', entry })}
      className="data-dragging:opacity-40"
      {...menuTrigger}
    >
      {children}
    </Slot.Root>
  )
}
