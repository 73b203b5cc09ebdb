import type { ComponentProps, ReactNode } from 'react'
import {
  ResizableHandle,
  ResizablePanel,
  ResizablePanelGroup,
} from '../foundation/controls/Resizable.tsx'
import { PaneWithNotes } from './PaneWithNotes.tsx'

/** In pixels: a text can still be written in it. */
const NARROWEST_PANE = 280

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
    <ResizablePanelGroup autoSaveId={name} className="min-h-0 flex-1">
      <ResizablePanel id="list" defaultSize="70%" minSize="40%" maxSize="80%">
        <PaneWithNotes {...notes}>{list}</PaneWithNotes>
      </ResizablePanel>
      <ResizableHandle />
      <ResizablePanel id="pane" defaultSize="30%" minSize={NARROWEST_PANE}>
        {pane}
      </ResizablePanel>
    </ResizablePanelGroup>
  )
}
