import { CircleCheck } from 'lucide-react'
import { bringIntoView } from '../controls/bringIntoView.ts'
import { cn } from '../controls/cn.ts'

export interface RowMessage {
  kind: 'ok' | 'error'
  text: string
}

/** A problem comes first; null where there is nothing to say. */
export function rowMessage(done: string, problem: string): RowMessage | null {
  if (problem) return { kind: 'error', text: problem }
  return done ? { kind: 'ok', text: done } : null
}

/** What came of a row's last action; nothing without a message. */
export function RowStatus({ message }: { message: RowMessage | null }) {
  const isError = message?.kind === 'error'
  return (
    <div
      role={isError ? 'alert' : 'status'}
      className={cn('not-empty:mt-2', isError ? 'text-danger' : 'text-text-2')}
    >
      {message && (
        <p ref={bringIntoView} className="flex scroll-m-4 gap-1.5 text-small wrap-anywhere">
          {!isError && <CircleCheck aria-hidden className="mt-0.5 text-accent" />}
          {message.text}
        </p>
      )}
    </div>
  )
}
