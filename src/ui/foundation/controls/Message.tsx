import { CircleAlert, Info, TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import { cn } from './cn.ts'
import { Spinner } from './Spinner.tsx'

const KINDS = {
  problem: { look: 'bg-danger-tint', icon: <CircleAlert aria-hidden className="text-danger" /> },
  warning: { look: 'bg-ember-tint', icon: <TriangleAlert aria-hidden className="text-ember" /> },
  info: { look: 'bg-press', icon: <Info aria-hidden className="text-text-3" /> },
  loading: { look: 'bg-press', icon: <Spinner className="text-text-3" /> },
}

interface MessageProps {
  kind: keyof typeof KINDS
  children: ReactNode
  /** Buttons under the text. */
  action?: ReactNode
  /** An alert is read out at once. */
  role?: 'alert' | 'status'
  className?: string
}

/** A tinted note in a pane, beside what it is about. A problem is read out when it appears. */
export function Message({
  kind,
  children,
  action,
  role = kind === 'problem' ? 'alert' : 'status',
  className,
}: MessageProps) {
  return (
    <div
      role={role}
      className={cn('flex gap-2 rounded-card px-2.5 py-2 text-small', KINDS[kind].look, className)}
    >
      <span className="mt-0.5">{KINDS[kind].icon}</span>
      <div className="min-w-0 wrap-anywhere">
        {children}
        {action && <div className="mt-2 flex flex-wrap gap-2">{action}</div>}
      </div>
    </div>
  )
}
