import type { ReactNode } from 'react'

export function GraphToolbar({ children }: { children: ReactNode }) {
  return (
    <div className="flex flex-wrap items-center gap-x-2 gap-y-1 px-3 text-text-2">{children}</div>
  )
}
