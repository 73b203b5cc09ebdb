import { useState } from 'react'
import { keepFocus } from '../foundation/controls/keepFocus.ts'
import { isScreenVisible, type ScreenId } from '../foundation/state/screens.ts'
import { useNavigation } from '../foundation/state/useNavigation.tsx'
import { useSettings } from '../foundation/state/useSettings.tsx'
import { Sidebar } from '../library/sidebar/Sidebar.tsx'
import { ErrorBoundary } from './ErrorBoundary.tsx'
import { NotificationsBell } from './notifications/NotificationsBell.tsx'
import { NotificationToasts } from './notifications/NotificationToasts.tsx'
import { ProblemCard } from './ProblemCard.tsx'
import { SCREENS } from './screenList.ts'
import { UpdateBanner } from './updates/UpdateBanner.tsx'

export function WorkingLayout() {
  const { settings } = useSettings()
  const { screen, guardCurrentScreen } = useNavigation()

  return (
    <div className="flex h-full">
      <Sidebar screens={SCREENS.filter(({ id }) => isScreenVisible(id, settings.features))} />
      <main id="app-main" tabIndex={-1} className="flex min-w-0 flex-1 flex-col outline-none">
        <UpdateBanner guard={guardCurrentScreen} />
        <div className="relative flex min-h-0 flex-1 flex-col">
          <NotificationsBell />
          <CurrentScreen key={screen} id={screen} />
        </div>
      </main>
      <NotificationToasts />
    </div>
  )
}

/** A screen that can't be drawn leaves the rest of the window as it is. */
function CurrentScreen({ id }: { id: ScreenId }) {
  const [tries, setTries] = useState(0)
  const Screen = SCREENS.find((screen) => screen.id === id)?.component
  return (
    <div ref={keepFocus} tabIndex={-1} className="flex min-h-0 flex-1 flex-col outline-none">
      <ErrorBoundary
        key={tries}
        fallback={
          <ProblemCard
            title="This screen can’t be shown"
            retryLabel="Try again"
            onRetry={() => setTries(tries + 1)}
          >
            <p>
              Something went wrong while drawing it. What was saved is still in your library, and
              the other screens are in the sidebar.
            </p>
            <p className="text-text-3">
              If this keeps happening, save a diagnostics file and email it to support.
            </p>
          </ProblemCard>
        }
      >
        {Screen && <Screen />}
      </ErrorBoundary>
    </div>
  )
}
