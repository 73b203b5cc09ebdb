import type { ComponentProps, ReactNode } from 'react'
import { ListAndPaneGroup } from '../library/DetailPane.tsx'
import { PaneWithNotes } from './PaneWithNotes.tsx'

/** What the pane has at first in the window's first size. */
const GOOD_PANE = 400

interface ListWithPaneProps extends Omit<ComponentProps<typeof PaneWithNotes>, 'children'> {
  name: string
  list: ReactNode
  pane: ReactNode
}

/** A list beside its detail pane; under the list, the comments on the open item. */
export function ListWithPane({ name, list, pane, ...notes }: ListWithPaneProps) {
  return (
    <ListAndPaneGroup
      name={name}
      firstWidth={firstPaneWidth()}
      maxList="80%"
      list={<PaneWithNotes {...notes}>{list}</PaneWithNotes>}
      pane={pane}
    />
  )
}

/** A quarter of a wide window, and no more than a third of a narrow one. */
function firstPaneWidth(): number {
  return Math.max(window.innerWidth / 4, Math.min(GOOD_PANE, window.innerWidth / 3))
}
