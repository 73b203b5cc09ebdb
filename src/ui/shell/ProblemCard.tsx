/*
 * Draws the card that the failure screens share: a title, an explanation, a retry button and,
 * where the window provides diagnostics, a section for support. It holds no state; what a retry
 * does is up to whoever shows it.
 */
import { CircleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '../foundation/controls/Button.tsx'
import { Card } from '../foundation/controls/Card.tsx'
import { SupportDiagnostics } from '../support/SupportDiagnostics.tsx'

interface ProblemCardProps {
  title: string
  /** What happened, and what to do next. */
  children: ReactNode
  retryLabel: string
  /**
   * Given to the button as its click handler, so it is called with the click event, whatever the
   * type says.
   */
  onRetry: () => void
  /** A second button. */
  otherWay?: ReactNode
}

/** For when nothing else can be shown. */
export function ProblemCard({ title, children, retryLabel, onRetry, otherWay }: ProblemCardProps) {
  // The optional chaining lets the card draw in a window without brindleWick too; then the support
  // section is left out.
  return (
    <div className="flex h-full overflow-y-auto bg-chrome p-5">
      <Card className="m-auto w-full max-w-131.5 rounded-dialog">
        <section role="alert" className="p-6">
          <h1 className="flex items-center gap-2.5 text-heading font-semibold">
            <CircleAlert aria-hidden className="size-5 text-danger" />
            {title}
          </h1>
          <div className="mt-3 flex flex-col gap-1.5 wrap-anywhere">{children}</div>
          <div className="mt-4 flex flex-wrap gap-2">
            <Button variant="outline" onClick={onRetry}>
              {retryLabel}
            </Button>
            {otherWay}
          </div>
        </section>
        {window.brindleWick?.diagnostics && (
          <section className="border-t p-6 pt-5">
            <h2 className="mb-1 font-semibold">Get help from support</h2>
            <SupportDiagnostics />
          </section>
        )}
      </Card>
    </div>
  )
}
