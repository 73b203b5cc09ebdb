import { Slot } from 'radix-ui'
import type { ComponentProps, ReactElement } from 'react'
import { useTakeHold } from '../foundation/dragging/DragArea.tsx'
import type { Fileable } from '../library/folders/FilingArea.tsx'

interface DraggableEntryProps extends Omit<ComponentProps<typeof Slot.Root>, 'children'> {
  /** Asked when the pointer takes hold of it. */
  dragged: () => Fileable
  children: ReactElement
}

/** Makes a row or tile of the list one that can be dragged into a folder. */
export function DraggableEntry({ dragged, children, ...menuTrigger }: DraggableEntryProps) {
  const takeHold = useTakeHold<Fileable>()
  return (
    <Slot.Root
      onPointerDown={(event) => takeHold(event, dragged())}
      className="data-dragging:opacity-40"
      {...menuTrigger}
    >
      {children}
    </Slot.Root>
  )
}
