import type { ReactNode } from 'react'
import { cn } from './cn.ts'

interface EmptyStateProps {
  icon?: ReactNode
  /** What is missing. */
  title: ReactNode
  /** One line on what to do. */
  children?: ReactNode
  /** A button, rarely two. */
  action?: ReactNode
  className?: string
}

/** Fills the room of a list that has nothing to show, a little above the middle. */
export function EmptyState({ icon, title, children, action, className }: EmptyStateProps) {
  return (
    <div
      className={cn(
        'flex h-full flex-col items-center justify-center px-5 pb-[12%] text-center',
        className,
      )}
    >
      {icon && <div className="mb-4 text-text-3 [&_.lucide]:size-7">{icon}</div>}
      <h2 className="text-title font-semibold">{title}</h2>
      {children && <p className="mt-1 text-balance text-text-3">{children}</p>}
      {action && <div className="mt-4 flex flex-wrap justify-center gap-2">{action}</div>}
    </div>
  )
}
