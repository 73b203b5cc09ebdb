/*
 * Stands in for the app when its data could not be loaded, and offers to try again. A retry first
 * asks the back end to start, then has settings and app data loaded anew.
 */
import { BEGIN_ANEW_OFFER } from '../../shared/libraries.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useSettings } from '../foundation/state/useSettings.tsx'
import { ProblemCard } from './ProblemCard.tsx'

export function LoadFailure({ message }: { message: string }) {
  const { retryBootstrap } = useAppData()
  const { reloadSettings } = useSettings()

  // Without an argument it is a plain retry; anew is passed only by the second button.
  async function retry(how?: { anew: boolean }) {
    // A back end that has started doesn't know it: then only the answers have to come.
    await apiClient.startAgain(how).catch(() => {})
    reloadSettings()
    retryBootstrap()
  }
  // The second button shows only if the message ends with the offer. ProblemCard hands onRetry
  // straight to a click handler, so the arrow function keeps the click event from arriving as
  // "how".
  return (
    <main className="h-full">
      <ProblemCard
        title="Could not load workspace data"
        retryLabel="Retry"
        onRetry={() => retry()}
        otherWay={
          message.endsWith(BEGIN_ANEW_OFFER) && (
            <Button variant="ghost" onClick={() => retry({ anew: true })}>
              Begin a new library
            </Button>
          )
        }
      >
        <p className="whitespace-pre-line">{message}</p>
        <p className="text-text-3">
          If this keeps happening, close and reopen the app. If that doesn’t help, save a
          diagnostics file and email it to support.
        </p>
      </ProblemCard>
    </main>
  )
}
