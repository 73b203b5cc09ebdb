import type { ComponentProps, ReactNode } from 'react'
import { useFeature } from '../foundation/state/useSettings.tsx'
import { NotesPanel } from './NotesPanel.tsx'

interface PaneWithNotesProps {
  entityType: ComponentProps<typeof NotesPanel>['entityType']
  /** Null: nothing to comment on is open. */
  item: ComponentProps<typeof NotesPanel>['item'] | null
  children: ReactNode
}

/** A pane with the comments on an item docked at its bottom. */
export function PaneWithNotes({ entityType, item, children }: PaneWithNotesProps) {
  const hasComments = useFeature('comments') && item !== null
  return (
    <div className="flex h-full flex-col">
      <div data-above-dock={hasComments || undefined} className="min-h-0 flex-1">
        {children}
      </div>
      {hasComments && <NotesPanel key={item.id} entityType={entityType} item={item} />}
    </div>
  )
}
