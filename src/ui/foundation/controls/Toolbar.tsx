import { Toolbar as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from './cn.ts'
import { IconButton } from './IconButton.tsx'
import { useRowTabIndex } from './rowControls.ts'

/** Buttons that are one stop for the Tab key; the arrow keys go from one to the next. */
export function Toolbar({ className, ...props }: ComponentProps<typeof Primitive.Root>) {
  return (
    <Primitive.Root
      className={cn('flex flex-wrap items-center gap-0.5', className)}
      {...useOutOfReach()}
      {...props}
    />
  )
}

/** The text beside it keeps the focus, its selection and whatever is typed next. */
export function ToolbarButton(props: ComponentProps<typeof IconButton>) {
  return (
    <Primitive.Button asChild disabled={props.disabled}>
      <IconButton
        size="icon-row"
        onMouseDown={(event) => event.preventDefault()}
        {...useOutOfReach()}
        {...props}
      />
    </Primitive.Button>
  )
}

export function ToolbarSeparator({ className }: { className?: string }) {
  return <Primitive.Separator className={cn('mx-1 h-4 w-px bg-line', className)} />
}

/** In a row that Tab doesn't reach; else the toolbar says which of its buttons Tab reaches. */
function useOutOfReach() {
  const tabIndex = useRowTabIndex()
  return tabIndex === -1 ? { tabIndex } : {}
}
