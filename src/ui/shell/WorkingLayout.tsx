import { isScreenVisible } from '../foundation/screens.ts'
import { useNavigation } from '../foundation/useNavigation.tsx'
import { useSettings } from '../foundation/useSettings.tsx'
import { Sidebar } from '../library/sidebar/Sidebar.tsx'
import { NotificationsBell } from './notifications/NotificationsBell.tsx'
import { NotificationToasts } from './notifications/NotificationToasts.tsx'
import { SCREENS } from './screenList.ts'
import { UpdateBanner } from './updates/UpdateBanner.tsx'

export function WorkingLayout() {
  const { settings } = useSettings()
  const { screen, guardCurrentScreen } = useNavigation()
  const Screen = SCREENS.find(({ id }) => id === screen)?.component

  return (
    <div className="flex h-full">
      <Sidebar screens={SCREENS.filter(({ id }) => isScreenVisible(id, settings.features))} />
      <main id="app-main" className="flex min-w-0 flex-1 flex-col">
        <UpdateBanner guard={guardCurrentScreen} />
        <div className="relative flex min-h-0 flex-1 flex-col">
          <NotificationsBell />
          {Screen && <Screen />}
        </div>
      </main>
      <NotificationToasts />
    </div>
  )
}
