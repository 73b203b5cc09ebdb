import { GripVertical } from 'lucide-react'
import type { ComponentProps } from 'react'
import { Group, Panel, Separator, useDefaultLayout } from 'react-resizable-panels'
import { cn } from './cn.ts'

interface ResizablePanelGroupProps extends Omit<ComponentProps<typeof Group>, 'orientation'> {
  /** The sizes are remembered on this computer under this name. */
  autoSaveId: string
  /** The panes now shown, where they come and go: each set of them has its own sizes. */
  panelIds?: string[]
}

/** Panes side by side. */
export function ResizablePanelGroup({ autoSaveId, panelIds, ...props }: ResizablePanelGroupProps) {
  const layout = useDefaultLayout({
    id: autoSaveId,
    panelIds,
    onlySaveAfterUserInteractions: true,
  })
  return <Group orientation="horizontal" {...layout} {...props} />
}

/**
 * Its panes stand below each other where there is no room for them side by side, as when the window
 * is zoomed; `--stacked-pane` is how high each of them is then.
 */
export function StackingPanelGroup(props: Omit<ResizablePanelGroupProps, 'className'>) {
  return (
    <div className="@container/panes min-h-0 flex-1">
      <ResizablePanelGroup
        className="@max-[560px]/panes:flex-col! @max-[560px]/panes:overflow-y-auto! @max-[560px]/panes:*:h-[var(--stacked-pane,24rem)]! @max-[560px]/panes:*:only:h-full! @max-[560px]/panes:*:max-h-none! @max-[560px]/panes:*:flex-none! @max-[560px]/panes:*:border-b! @max-[560px]/panes:*:border-line! @max-[560px]/panes:*:data-separator:hidden"
        {...props}
      />
    </div>
  )
}

/** Sizes in per cent are texts ("30%"); numbers are pixels. */
export function ResizablePanel({ children, ...props }: ComponentProps<typeof Panel>) {
  return (
    <Panel {...props}>
      {/* The group measures its panes before anything is drawn: what they hold can wait. */}
      <div className="h-full [content-visibility:auto]">{children}</div>
    </Panel>
  )
}

/** A line between two panes, 8 px wide to grab; its grip shows when it is of use. */
export function ResizableHandle({ className, ...props }: ComponentProps<typeof Separator>) {
  return (
    <Separator
      aria-label="Resize panes"
      className={cn(
        'group relative z-10 flex w-px items-center justify-center bg-line transition-colors outline-none after:absolute after:inset-y-0 after:w-2 data-[separator=active]:bg-accent data-[separator=focus]:bg-accent data-[separator=hover]:bg-accent/50',
        className,
      )}
      {...props}
    >
      <span className="z-10 flex h-8 w-3 shrink-0 items-center justify-center rounded-chip border border-line-2 bg-card text-text-3 opacity-0 transition-opacity group-data-[separator=active]:opacity-100 group-data-[separator=focus]:opacity-100 group-data-[separator=hover]:opacity-100 pointer-coarse:opacity-100">
        <GripVertical aria-hidden className="size-2.5" />
      </span>
    </Separator>
  )
}
