/*
 * Builds the tree that the whole window hangs in: an error boundary outermost, then the providers
 * of shared state, and the shell innermost. State flows inward through React context, while an
 * error thrown in drawing travels outward to the nearest boundary. What no inner boundary catches
 * ends here, and the whole tree gives way to a card that offers a reload.
 */
import { AiAssistProvider } from '../assist/useAiAssist.tsx'
import { TooltipProvider } from '../foundation/controls/Tooltip.tsx'
import type { Screen } from '../foundation/state/screens.ts'
import { AppDataProvider } from '../foundation/state/useAppData.tsx'
import { AppFiltersProvider } from '../foundation/state/useAppFilters.tsx'
import { AppLockProvider } from '../foundation/state/useAppLock.tsx'
import { LibrariesProvider } from '../foundation/state/useLibraries.tsx'
import { LibraryDialogsProvider } from '../foundation/state/useLibraryDialogs.tsx'
import { NavigationProvider } from '../foundation/state/useNavigation.tsx'
import { SettingsProvider } from '../foundation/state/useSettings.tsx'
import { HelpProvider } from '../help/HelpProvider.tsx'
import { ErrorBoundary } from './ErrorBoundary.tsx'
import { ProblemCard } from './ProblemCard.tsx'
import { Shell } from './Shell.tsx'

/** The window's page: what all screens share, from the outside in. */
export function Application({ screens }: { screens: readonly Screen[] }) {
  // The nesting is an order of dependence: a provider can read the context only of those around
  // it, so moving one outward takes away what it passes on the way. The fallback is drawn in place
  // of all the providers, so nothing in it can count on their contexts.
  return (
    <ErrorBoundary fallback={<DrawingFailure />}>
      <TooltipProvider>
        <SettingsProvider>
          <AppLockProvider>
            <AppDataProvider>
              <LibrariesProvider>
                <LibraryDialogsProvider>
                  <AppFiltersProvider>
                    <NavigationProvider screens={screens}>
                      <AiAssistProvider>
                        <HelpProvider>
                          <Shell />
                        </HelpProvider>
                      </AiAssistProvider>
                    </NavigationProvider>
                  </AppFiltersProvider>
                </LibraryDialogsProvider>
              </LibrariesProvider>
            </AppDataProvider>
          </AppLockProvider>
        </SettingsProvider>
      </TooltipProvider>
    </ErrorBoundary>
  )
}

/**
 * Reloads the page, because the boundary around it has no way back: once hasFailed is true, it
 * keeps showing the fallback until it is mounted anew.
 */
function DrawingFailure() {
  return (
    <main className="h-full">
      <ProblemCard
        title="Brindlewick can’t show its window"
        retryLabel="Try again"
        onRetry={() => location.reload()}
      >
        <p>Something went wrong while drawing it. What was saved is still in your library.</p>
        <p className="text-text-3">
          If this keeps happening, close and reopen the app. If that doesn’t help, save a
          diagnostics file and email it to support.
        </p>
      </ProblemCard>
    </main>
  )
}
