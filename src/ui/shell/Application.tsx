import { TooltipProvider } from '../foundation/controls/Tooltip.tsx'
import { AppDataProvider } from '../foundation/useAppData.tsx'
import { AppFiltersProvider } from '../foundation/useAppFilters.tsx'
import { AppLockProvider } from '../foundation/useAppLock.tsx'
import { LibrariesProvider } from '../foundation/useLibraries.tsx'
import { NavigationProvider } from '../foundation/useNavigation.tsx'
import { SettingsProvider } from '../foundation/useSettings.tsx'
import { Shell } from './Shell.tsx'

/** The window's page: what all screens share, from the outside in. */
export function Application() {
  return (
    <TooltipProvider>
      <SettingsProvider>
        <AppLockProvider>
          <AppDataProvider>
            <LibrariesProvider>
              <AppFiltersProvider>
                <NavigationProvider>
                  <Shell />
                </NavigationProvider>
              </AppFiltersProvider>
            </LibrariesProvider>
          </AppDataProvider>
        </AppLockProvider>
      </SettingsProvider>
    </TooltipProvider>
  )
}
