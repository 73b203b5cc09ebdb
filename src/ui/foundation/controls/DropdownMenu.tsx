import { Check, ChevronRight } from 'lucide-react'
import { DropdownMenu as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from './cn.ts'
import { leaveFocus } from './keepFocus.ts'
import { useLayerState } from './layers.ts'
import { CHECK_MARK, CHECK_SLOT, MENU, MENU_ROW } from './menuStyle.ts'

export function DropdownMenu({
  open,
  defaultOpen,
  onOpenChange,
  ...props
}: ComponentProps<typeof Primitive.Root>) {
  const layer = useLayerState({ open, defaultOpen, onOpenChange })
  return <Primitive.Root open={layer.open} onOpenChange={layer.onOpenChange} {...props} />
}

export const DropdownMenuTrigger = Primitive.Trigger
export const DropdownMenuSub = Primitive.Sub
export const DropdownMenuRadioGroup = Primitive.RadioGroup

const PANEL_SIZE =
  'max-h-[min(24rem,var(--radix-dropdown-menu-content-available-height))] min-w-32 overflow-y-auto'

export function DropdownMenuContent({
  className,
  sideOffset = 4,
  ...props
}: ComponentProps<typeof Primitive.Content>) {
  return (
    <Primitive.Portal>
      <Primitive.Content
        sideOffset={sideOffset}
        collisionPadding={8}
        onCloseAutoFocus={leaveFocus}
        className={cn(MENU, PANEL_SIZE, className)}
        {...props}
      />
    </Primitive.Portal>
  )
}

export function DropdownMenuSubContent({
  className,
  ...props
}: ComponentProps<typeof Primitive.SubContent>) {
  return (
    <Primitive.Portal>
      <Primitive.SubContent
        collisionPadding={8}
        className={cn(MENU, PANEL_SIZE, className)}
        {...props}
      />
    </Primitive.Portal>
  )
}

interface CheckedRow {
  /** Draws a check mark, or leaves the room for it; the row stays an ordinary command. */
  checked?: boolean | undefined
}

export function DropdownMenuItem({
  checked,
  harmful = false,
  className,
  children,
  ...props
}: ComponentProps<typeof Primitive.Item> & CheckedRow & { harmful?: boolean | undefined }) {
  return (
    <Primitive.Item
      className={cn(
        MENU_ROW,
        checked !== undefined && CHECK_SLOT,
        harmful && 'text-danger [&_.lucide]:text-danger',
        className,
      )}
      {...props}
    >
      {checked && <Check aria-hidden className={CHECK_MARK} />}
      {children}
    </Primitive.Item>
  )
}

export function DropdownMenuSubTrigger({
  checked = false,
  className,
  children,
  ...props
}: ComponentProps<typeof Primitive.SubTrigger> & CheckedRow) {
  return (
    <Primitive.SubTrigger className={cn(MENU_ROW, CHECK_SLOT, className)} {...props}>
      {checked && <Check aria-hidden className={CHECK_MARK} />}
      {children}
      <ChevronRight aria-hidden className="ml-auto size-3.5" />
    </Primitive.SubTrigger>
  )
}

export function DropdownMenuRadioItem({
  className,
  children,
  ...props
}: ComponentProps<typeof Primitive.RadioItem>) {
  return (
    <Primitive.RadioItem
      className={cn(MENU_ROW, CHECK_SLOT, 'data-[state=checked]:font-medium', className)}
      {...props}
    >
      <Primitive.ItemIndicator asChild>
        <Check aria-hidden className={CHECK_MARK} />
      </Primitive.ItemIndicator>
      {children}
    </Primitive.RadioItem>
  )
}

export function DropdownMenuSeparator({
  className,
  ...props
}: ComponentProps<typeof Primitive.Separator>) {
  return <Primitive.Separator className={cn('-mx-[3px] my-1 h-px bg-line', className)} {...props} />
}
