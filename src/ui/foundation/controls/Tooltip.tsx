import { Tooltip as Primitive } from 'radix-ui'
import type { ComponentProps, FocusEvent, ReactNode } from 'react'
import { cn } from './cn.ts'

export const TooltipProvider = Primitive.Provider
export const Tooltip = Primitive.Root

export const TOOLTIP_LOOK =
  'z-60 animate-menu-in data-[state=closed]:animate-none rounded-row bg-tooltip px-2 py-1 text-caption wrap-anywhere text-surface'

export function TooltipTrigger(props: ComponentProps<typeof Primitive.Trigger>) {
  return <Primitive.Trigger onFocus={ignorePointerFocus} {...props} />
}

export function TooltipContent({
  className,
  sideOffset = 6,
  ...props
}: ComponentProps<typeof Primitive.Content>) {
  return (
    <Primitive.Portal>
      <Primitive.Content
        sideOffset={sideOffset}
        collisionPadding={8}
        className={cn(TOOLTIP_LOOK, 'max-w-80', className)}
        {...props}
      />
    </Primitive.Portal>
  )
}

/** A short text on hover and keyboard focus; the child is the element that it explains. */
export function Hint({ text, children }: { text: ReactNode; children: ReactNode }) {
  return (
    <Tooltip disableHoverableContent>
      <TooltipTrigger asChild>{children}</TooltipTrigger>
      <TooltipContent className="pointer-events-none">{text}</TooltipContent>
    </Tooltip>
  )
}

// A menu that closes gives the focus back to its button: that alone explains nothing.
function ignorePointerFocus(event: FocusEvent<HTMLElement>) {
  if (!event.currentTarget.matches(':focus-visible')) event.preventDefault()
}
