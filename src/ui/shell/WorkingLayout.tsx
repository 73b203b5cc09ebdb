import { FirstRunChooser } from '../firstRun/FirstRunChooser.tsx'
import { StarterPackOffer } from '../firstRun/StarterPackOffer.tsx'
import { guardClosing } from '../foundation/state/lateQuestions.ts'
import { useNavigation } from '../foundation/state/useNavigation.tsx'
import { UpdateBanner } from '../updates/UpdateBanner.tsx'
import { DroppedTextOffer } from './DroppedTextOffer.tsx'
import { NotificationsBell } from './notifications/NotificationsBell.tsx'
import { NotificationToasts } from './notifications/NotificationToasts.tsx'
import { Screens } from './Screens.tsx'
import { Sidebar } from './sidebar/Sidebar.tsx'

export function WorkingLayout() {
  const { screens } = useNavigation()
  return (
    <div className="flex h-full">
      <Sidebar screens={screens} />
      <main id="app-main" tabIndex={-1} className="flex min-w-0 flex-1 flex-col outline-none">
        <UpdateBanner guard={guardClosing} />
        <DroppedTextOffer />
        <div className="relative flex min-h-0 flex-1 flex-col">
          <NotificationsBell />
          <Screens />
        </div>
      </main>
      <div className="pointer-events-none fixed right-4 bottom-4 z-40 flex max-w-[calc(100%-2rem)] flex-col items-end gap-2">
        <NotificationToasts />
        <StarterPackOffer />
      </div>
      <FirstRunChooser />
    </div>
  )
}
