import type { ReactNode } from 'react'

/** One sentence in the middle of a card that has nothing else to show. */
export function EmptyWidget({ children }: { children: ReactNode }) {
  return (
    <div className="flex min-h-0 flex-1 items-center justify-center px-5 pb-6 text-center">
      <p className="text-balance text-text-3">{children}</p>
    </div>
  )
}
