import type { ReactNode } from 'react'
import { cn } from './cn.ts'

interface ScreenHeaderProps {
  title: string
  /** One muted line beside the title. */
  line?: ReactNode
  /** Fills the room between the title and what stands at the right; in a narrow window, a line below. */
  middle?: ReactNode
  /** What stands at the right: buttons, 32 px high. */
  children?: ReactNode
  className?: string | undefined
}

/** The top of a screen; the notification bell floats over the room that it leaves at the right. */
export function ScreenHeader({ title, line, middle, children, className }: ScreenHeaderProps) {
  return (
    <header
      className={cn(
        'flex min-h-13 shrink-0 items-center gap-2.5 border-b pr-16 pl-5',
        middle && 'max-[700px]:flex-wrap max-[700px]:py-2.5',
        className,
      )}
    >
      <h1 className="shrink-0 text-title font-semibold">{title}</h1>
      {line && (
        <p dir="auto" className="min-w-0 truncate text-text-3">
          {line}
        </p>
      )}
      {middle && (
        <div className="flex min-w-0 flex-1 justify-center px-5 max-[700px]:order-1 max-[700px]:basis-full max-[700px]:px-0">
          {middle}
        </div>
      )}
      <div className="ml-auto flex shrink-0 items-center gap-2">{children}</div>
    </header>
  )
}
