/*
 * Catches errors in drawing a screen and shows a card in its place, with a retry that mounts the
 * screen afresh.
 */
import { type ReactNode, useState } from 'react'
import { useKept } from '../foundation/state/useKept.ts'
import { ErrorBoundary } from './ErrorBoundary.tsx'
import { ProblemCard } from './ProblemCard.tsx'

/** A screen that can't be drawn leaves the rest of the window as it is. */
export function ScreenBoundary({ children }: { children: ReactNode }) {
  const kept = useKept()
  const [tries, setTries] = useState(0)
  // Clearing comes first, so that the new mount doesn't start from the kept state.
  function retry() {
    kept.clear() // the reason may lie there
    setTries(tries + 1)
  }
  // ErrorBoundary never resets itself. A new key, say 1 after 0, makes React replace it and all
  // inside it, so the screen's own state is lost as well.
  return (
    <ErrorBoundary key={tries} fallback={<ScreenProblem onRetry={retry} />}>
      {children}
    </ErrorBoundary>
  )
}

export function ScreenProblem({ onRetry }: { onRetry: () => void }) {
  return (
    <ProblemCard title="This screen can’t be shown" retryLabel="Try again" onRetry={onRetry}>
      <p>
        Something went wrong while drawing it. What was saved is still in your library, and the
        other screens are in the sidebar.
      </p>
      <p className="text-text-3">
        If this keeps happening, save a diagnostics file and email it to support.
      </p>
    </ProblemCard>
  )
}
