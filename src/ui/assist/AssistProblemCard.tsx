import { CircleAlert, X } from 'lucide-react'
import { use, useEffect, useEffectEvent, useMemo } from 'react'
import { createPortal } from 'react-dom'
import { Button } from '../foundation/controls/Button.tsx'
import { cn } from '../foundation/controls/cn.ts'
import { topDialog } from '../foundation/controls/Dialog.tsx'
import { IconButton } from '../foundation/controls/IconButton.tsx'
import { LayersWait } from '../foundation/controls/layers.ts'

const SHOWN_MS = 15_000

/** A new object is a new problem. */
export interface AssistProblem {
  text: string
  /** Nothing failed, but nobody waited for the answer. */
  isStopped?: boolean
}

interface AssistProblemCardProps {
  problem: AssistProblem | null
  onDismiss: () => void
  onOpenSettings: () => void
}

/** Tells why the last answer of AI didn't come, wherever in the window it was asked. */
export function AssistProblemCard({ problem, onDismiss, onOpenSettings }: AssistProblemCardProps) {
  const dismiss = useEffectEvent(onDismiss)
  // Behind the lock nobody sees it: it comes afterwards.
  const isLocked = use(LayersWait)
  // Beside a dialog, nothing can be clicked.
  // biome-ignore lint/correctness/useExhaustiveDependencies: for each new failure
  const dialog = useMemo(topDialog, [problem])
  useEffect(() => {
    if (!problem || isLocked) return
    const timer = setTimeout(() => dismiss(), SHOWN_MS)
    return () => clearTimeout(timer)
  }, [problem, isLocked])
  if (!problem || isLocked) return null
  return createPortal(
    <section
      role="alert"
      className={cn(
        'fixed bottom-4 z-60 w-90 max-w-[calc(100%-2rem)] animate-menu-in rounded-card border bg-raised p-3 shadow-menu',
        // Its buttons are at the right.
        dialog ? 'left-4' : 'right-4',
      )}
    >
      <div className="flex items-start gap-2">
        <CircleAlert aria-hidden className="mt-0.5 text-danger" />
        <div className="min-w-0 flex-1">
          <h2 className="font-strong">
            {problem.isStopped ? 'AI assist stopped' : "AI assist didn't work"}
          </h2>
          <p className="mt-0.5 text-small wrap-anywhere text-text-2">{problem.text}</p>
          {!problem.isStopped && (
            <Button variant="outline" size="row" className="mt-2.5" onClick={onOpenSettings}>
              Open Settings → AI & connected apps
            </Button>
          )}
        </div>
        <IconButton label="Dismiss" size="icon-row" onClick={onDismiss}>
          <X aria-hidden />
        </IconButton>
      </div>
    </section>,
    dialog ?? document.body,
  )
}
