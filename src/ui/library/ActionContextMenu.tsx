import { type ReactElement, useState } from 'react'
import {
  ContextMenu,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuSeparator,
  ContextMenuTrigger,
} from '../foundation/controls/ContextMenu.tsx'
import type { MenuAction } from './contracts.ts'
import { StarRating } from './StarRating.tsx'

interface ActionContextMenuProps {
  actions: readonly MenuAction[]
  /** The element to right-click; it must take a reference and event handlers. */
  children: ReactElement
}

export function ActionContextMenu({ actions, children }: ActionContextMenuProps) {
  const [open, setOpen] = useState(false)
  return (
    <ContextMenu open={open} onOpenChange={setOpen}>
      <ContextMenuTrigger asChild>{children}</ContextMenuTrigger>
      <ContextMenuContent>
        {actions.map((action) => (
          <MenuRow key={action.label} action={action} onRated={() => setOpen(false)} />
        ))}
      </ContextMenuContent>
    </ContextMenu>
  )
}

function MenuRow({ action, onRated }: { action: MenuAction; onRated: () => void }) {
  const { label, icon: Icon, separatorBefore } = action
  return (
    <>
      {separatorBefore && <ContextMenuSeparator />}
      {'rating' in action ? (
        <div className="flex min-h-7 items-center gap-1.5 px-2 text-text-3">
          <Icon aria-hidden />
          {label}
          <StarRating
            value={action.rating.value}
            onChange={(rating) => {
              action.rating.onChange(rating)
              onRated()
            }}
            className="ml-auto pl-4"
          />
        </div>
      ) : (
        <ContextMenuItem harmful={action.destructive} onSelect={action.onSelect}>
          <Icon aria-hidden />
          {label}
        </ContextMenuItem>
      )}
    </>
  )
}
