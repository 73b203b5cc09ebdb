import type { ComponentProps, ReactNode } from 'react'
import { ResizableHandle, ResizablePanel } from '../foundation/controls/Resizable.tsx'
import { ListAndPaneGroup } from '../library/DetailPane.tsx'
import { PaneWithNotes } from './PaneWithNotes.tsx'

/** In pixels: a text can still be written in it. */
const NARROWEST_PANE = 280
/** What it has at first in the window's first size. */
const GOOD_PANE = 400

interface ListWithPaneProps extends Omit<ComponentProps<typeof PaneWithNotes>, 'children'> {
  /** Under this name, the widths are remembered. */
  name: string
  list: ReactNode
  /** Shows the open item. */
  pane: ReactNode
}

/** A list beside its detail pane; under the list, the comments on the open item. */
export function ListWithPane({ name, list, pane, ...notes }: ListWithPaneProps) {
  return (
    <ListAndPaneGroup autoSaveId={name}>
      <ResizablePanel id="list" minSize="40%" maxSize="80%">
        <PaneWithNotes {...notes}>{list}</PaneWithNotes>
      </ResizablePanel>
      <ResizableHandle />
      <ResizablePanel id="pane" defaultSize={firstPaneWidth()} minSize={NARROWEST_PANE}>
        {pane}
      </ResizablePanel>
    </ListAndPaneGroup>
  )
}

/** A quarter of a wide window, and no more than a third of a narrow one. */
function firstPaneWidth(): number {
  return Math.max(window.innerWidth / 4, Math.min(GOOD_PANE, window.innerWidth / 3))
}
