/*
 * Dresses the Radix select in the menu look shared with other lists. `Select` holds the state, the
 * trigger shows the choice, and the content, drawn in a portal, lists the items. Caller props are
 * spread last in each part, so they override the defaults here.
 */
import { Check, ChevronDown } from 'lucide-react'
import { Select as Primitive } from 'radix-ui'
import type { ComponentProps, ReactNode } from 'react'
import { cn } from './cn.ts'
import { useLayerState } from './layers.ts'
import { CHECK_MARK, CHECK_SLOT, MENU, MENU_ROW } from './menuStyle.ts'
import { useRowTabIndex } from './rowControls.ts'

export function Select({
  open,
  defaultOpen,
  onOpenChange,
  ...props
}: ComponentProps<typeof Primitive.Root>) {
  const layer = useLayerState({ open, defaultOpen, onOpenChange })
  // Only these two fields of the layer are handed on; `value` and `onValueChange` pass through in
  // the props.
  return <Primitive.Root open={layer.open} onOpenChange={layer.onOpenChange} {...props} />
}

/**
 * Without children it shows the text of the chosen item, which needs that item mounted;
 * `OptionSelect` gives it the label instead.
 */
export const SelectValue = Primitive.Value

/** 36 px high; in toolbars and headers give it `h-8`. */
export function SelectTrigger({
  className,
  children,
  ...props
}: ComponentProps<typeof Primitive.Trigger>) {
  return (
    <Primitive.Trigger
      tabIndex={useRowTabIndex()}
      className={cn(
        'field flex h-9 w-full min-w-0 items-center justify-between gap-2 px-2.25 text-left data-placeholder:text-text-3 [&>span]:truncate',
        className,
      )}
      {...props}
    >
      {children}
      <Primitive.Icon asChild>
        <ChevronDown className="size-3.5 text-text-3" />
      </Primitive.Icon>
    </Primitive.Trigger>
  )
}

export function SelectContent({
  className,
  children,
  ...props
}: ComponentProps<typeof Primitive.Content>) {
  // The "popper" position is what supplies the two size variables used below. The list is as high
  // as its items need, up to 24rem or the room left: with 300 px free, it scrolls beyond 300 px.
  return (
    <Primitive.Portal>
      <Primitive.Content
        position="popper"
        sideOffset={4}
        collisionPadding={8}
        className={cn(
          MENU,
          'max-h-[min(24rem,var(--radix-select-content-available-height))] min-w-(--radix-select-trigger-width)',
          className,
        )}
        {...props}
      >
        <Primitive.Viewport>{children}</Primitive.Viewport>
      </Primitive.Content>
    </Primitive.Portal>
  )
}

export function SelectItem({
  className,
  children,
  ...props
}: ComponentProps<typeof Primitive.Item>) {
  // The check mark stands outside `ItemText`, because Radix repeats only that text in the trigger.
  return (
    <Primitive.Item
      className={cn(
        MENU_ROW,
        CHECK_SLOT,
        'data-[state=checked]:font-medium [&>span]:min-w-0',
        className,
      )}
      {...props}
    >
      <Primitive.ItemIndicator asChild>
        <Check className={CHECK_MARK} />
      </Primitive.ItemIndicator>
      <Primitive.ItemText>{children}</Primitive.ItemText>
    </Primitive.Item>
  )
}

/** Items under a heading. */
export function SelectGroup({ label, children }: { label: string; children: ReactNode }) {
  return (
    <Primitive.Group>
      <Primitive.Label className="px-2 pt-2 pb-1 text-caption font-medium text-text-3">
        {label}
      </Primitive.Label>
      {children}
    </Primitive.Group>
  )
}
