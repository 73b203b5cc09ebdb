import { Slot } from 'radix-ui'
import { type FocusEvent, type MouseEvent, type ReactElement, useState } from 'react'
import { createPortal, flushSync } from 'react-dom'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../foundation/controls/DropdownMenu.tsx'
import type { MenuAction } from './contracts.ts'
import { StarRating } from './StarRating.tsx'

interface ActionContextMenuProps {
  /** Or what gives them when the menu opens. */
  actions: readonly MenuAction[] | (() => readonly MenuAction[])
  /** The element to right-click; it must take event handlers. */
  children: ReactElement
}

interface Place {
  left: number
  top: number
  /** What gets the focus back. */
  focused: HTMLElement | null
}

interface OpenedMenu {
  place: Place
  actions: readonly MenuAction[]
  /** Then the first entry is marked at once. */
  byKeyboard: boolean
}

/** Hundreds of rows have one: until its first use, it is no more than an event handler. */
export function ActionContextMenu({ actions, children }: ActionContextMenuProps) {
  const [open, setOpen] = useState(false)
  const [menu, setMenu] = useState<OpenedMenu | null>(null)

  function openMenu(event: MouseEvent) {
    const { target, currentTarget } = event
    // An element further in may have a menu of its own; text fields have that of the system.
    if (event.defaultPrevented || !(target instanceof Element)) return
    if (!currentTarget.contains(target) || target.closest('input')) return
    event.preventDefault()
    const { activeElement } = document
    setMenu({
      place: {
        left: event.clientX,
        top: event.clientY,
        focused: activeElement instanceof HTMLElement ? activeElement : null,
      },
      actions: typeof actions === 'function' ? actions() : actions,
      byKeyboard: event.button !== 2 && !event.ctrlKey,
    })
    setOpen(true)
  }

  /** Before an entry does its work: an open menu would take the focus back from what it opens. */
  function close() {
    flushSync(() => setOpen(false))
    menu?.place.focused?.focus()
  }

  return (
    <>
      <Slot.Root onContextMenu={openMenu}>{children}</Slot.Root>
      {menu && (
        <DropdownMenu open={open} onOpenChange={setOpen}>
          <PointerAnchor {...menu.place} />
          <DropdownMenuContent
            align="start"
            sideOffset={2}
            className="min-w-40"
            onFocus={(event) => menu.byKeyboard && enterMenu(event)}
            onCloseAutoFocus={(event) => {
              event.preventDefault()
              // An entry may have led the keyboard elsewhere by now.
              if (document.activeElement === document.body) menu.place.focused?.focus()
            }}
          >
            {menu.actions.map((action) => (
              <MenuRow key={action.label} action={action} onChosen={close} />
            ))}
          </DropdownMenuContent>
        </DropdownMenu>
      )}
    </>
  )
}

/** Marks the first entry when the focus comes into the menu from outside. */
function enterMenu({ target, currentTarget, relatedTarget }: FocusEvent<HTMLElement>) {
  if (target !== currentTarget || currentTarget.contains(relatedTarget)) return
  currentTarget.querySelector<HTMLElement>('[role=menuitem]')?.focus()
}

/** Stands where the pointer was, and hands the focus on that comes back from the menu. */
function PointerAnchor({ left, top, focused }: Place) {
  return createPortal(
    <DropdownMenuTrigger
      aria-label="Actions" // the menu is named after it
      className="fixed"
      style={{ left, top }}
      tabIndex={-1}
      onFocus={({ currentTarget }) => {
        currentTarget.blur() // what had no focus to give back leaves none on this empty button
        focused?.focus()
      }}
    />,
    document.body,
  )
}

function MenuRow({ action, onChosen }: { action: MenuAction; onChosen: () => void }) {
  const { label, icon: Icon, separatorBefore } = action
  return (
    <>
      {separatorBefore && <DropdownMenuSeparator />}
      {'rating' in action ? (
        <div className="flex min-h-7 items-center gap-1.5 px-2 text-text-3">
          <Icon aria-hidden />
          {label}
          <StarRating
            value={action.rating.value}
            onChange={(rating) => {
              onChosen()
              action.rating.onChange(rating)
            }}
            className="ml-auto pl-4"
          />
        </div>
      ) : (
        <DropdownMenuItem
          harmful={action.destructive}
          onSelect={() => {
            onChosen()
            action.onSelect()
          }}
        >
          <Icon aria-hidden />
          {label}
        </DropdownMenuItem>
      )}
    </>
  )
}
