import { ContextMenu as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from './cn.ts'
import { useLayerState } from './layers.ts'
import { HARMFUL_ROW, MENU, MENU_LINE, MENU_ROW } from './menuStyle.ts'

export function ContextMenu({
  open,
  onOpenChange,
  ...props
}: ComponentProps<typeof Primitive.Root>) {
  const layer = useLayerState({ open, onOpenChange })
  return <Primitive.Root open={layer.open} onOpenChange={layer.onOpenChange} {...props} />
}

export const ContextMenuTrigger = Primitive.Trigger

export function ContextMenuContent({
  className,
  ...props
}: ComponentProps<typeof Primitive.Content>) {
  return (
    <Primitive.Portal>
      <Primitive.Content
        collisionPadding={8}
        className={cn(
          MENU,
          'max-h-(--radix-context-menu-content-available-height) min-w-40 overflow-y-auto',
          className,
        )}
        {...props}
      />
    </Primitive.Portal>
  )
}

/** A row of an optional icon and a text. */
export function ContextMenuItem({
  harmful = false,
  className,
  ...props
}: ComponentProps<typeof Primitive.Item> & { harmful?: boolean | undefined }) {
  return <Primitive.Item className={cn(MENU_ROW, harmful && HARMFUL_ROW, className)} {...props} />
}

export function ContextMenuSeparator({
  className,
  ...props
}: ComponentProps<typeof Primitive.Separator>) {
  return <Primitive.Separator className={cn(MENU_LINE, className)} {...props} />
}
