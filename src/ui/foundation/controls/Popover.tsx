/*
 * Wraps the Radix popover so that its open state goes through `useLayerState`. That hook also
 * yields `waits`, which reaches the content by context, because the caller places the content
 * among the children.
 */
import { Popover as Primitive } from 'radix-ui'
import { type ComponentProps, createContext, use } from 'react'
import { cn } from './cn.ts'
import { leaveFocus } from './keepFocus.ts'
import { useLayerState } from './layers.ts'
import { PANEL } from './menuStyle.ts'

const Waits = createContext(false)

/** `offers`: it only offers something to the field being written in, and gives way to Save. */
export function Popover({
  open,
  defaultOpen,
  onOpenChange,
  offers,
  ...props
}: ComponentProps<typeof Primitive.Root> & { offers?: boolean }) {
  const { waits, ...layer } = useLayerState({ open, defaultOpen, onOpenChange, offers })
  return (
    <Waits value={waits}>
      <Primitive.Root {...layer} {...props} />
    </Waits>
  )
}

export const PopoverTrigger = Primitive.Trigger
export const PopoverAnchor = Primitive.Anchor

export function PopoverContent({
  className,
  align = 'end',
  sideOffset = 6,
  ...props
}: ComponentProps<typeof Primitive.Content>) {
  const waits = use(Waits)
  // While `waits` is true the content stays mounted but hidden, so what it holds keeps its state.
  // Otherwise `undefined` leaves mounting to Radix, which follows the open state.
  return (
    <Primitive.Portal forceMount={waits || undefined}>
      <Primitive.Content
        align={align}
        sideOffset={sideOffset}
        collisionPadding={8}
        hidden={waits}
        onCloseAutoFocus={leaveFocus}
        className={cn(
          PANEL,
          'max-h-(--radix-popover-content-available-height) w-64 overflow-y-auto p-3',
          className,
        )}
        {...props}
      />
    </Primitive.Portal>
  )
}
