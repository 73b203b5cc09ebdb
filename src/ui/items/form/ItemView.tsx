import type { ReactNode } from 'react'

interface ItemViewProps {
  /** An `ItemHeader`. */
  header: ReactNode
  children: ReactNode
}

/** An item to read: its text scrolls under its head. In a low pane only the name stays in sight. */
export function ItemView({ header, children }: ItemViewProps) {
  return (
    <div className="flex min-h-0 flex-1 flex-col low-pane:overflow-y-auto low-pane:[scrollbar-gutter:stable]">
      {header}
      <div className="flex min-h-0 flex-1 flex-col gap-2 scrolls-4 py-3 low-pane:flex-none low-pane:overflow-visible">
        {children}
      </div>
    </div>
  )
}
