import { type FocusEvent, useEffect, useRef, useState } from 'react'
import { NEWER_LIBRARY_MESSAGE } from '../../shared/libraries.ts'
import { cn } from '../foundation/controls/cn.ts'
import { keepFocusInScreen } from '../foundation/controls/keepFocus.ts'
import { LayersWait } from '../foundation/controls/layers.ts'
import { useLibraryLoad } from '../foundation/state/useAppData.tsx'
import { useAppLock } from '../foundation/state/useAppLock.tsx'
import { useSettings } from '../foundation/state/useSettings.tsx'
import { OvertakenDialog } from '../items/overtaken/OvertakenDialog.tsx'
import { LibraryDialogs } from '../sharing/LibraryDialogs.tsx'
import { Announcer } from './Announcer.tsx'
import { LeaveQuestion } from './LeaveQuestion.tsx'
import { LoadFailure } from './LoadFailure.tsx'
import { LockScreen } from './LockScreen.tsx'
import { NewerLibraryScreen } from './NewerLibraryScreen.tsx'
import { RefusalDialog } from './RefusalDialog.tsx'
import { useCloseGuard } from './useCloseGuard.ts'
import { useDeepLinks } from './useDeepLinks.ts'
import { useShortcuts } from './useShortcuts.ts'
import { WorkingLayout } from './WorkingLayout.tsx'

/** Decides what fills the window. */
export function Shell() {
  const settings = useSettings()
  const library = useLibraryLoad()
  const { isLocked } = useAppLock()
  const noteFocus = useFocusAfterLock(isLocked)
  // Without the settings nobody knows whether the library may be shown.
  const problem = library.loadError || (library.loading ? '' : settings.loadError)
  const isOpen = !isLocked && !settings.loading && problem === ''
  const [wasOpen, setWasOpen] = useState(false)
  if (isOpen && !wasOpen) setWasOpen(true)
  useShortcuts()
  const closeQuestion = useCloseGuard()
  useDeepLinks(isOpen)

  function content() {
    // Before the first password there is nothing to keep, and nothing to be found behind the lock.
    if (isLocked && !wasOpen) return null
    if (problem === NEWER_LIBRARY_MESSAGE) return <NewerLibraryScreen />
    if (problem) return <LoadFailure message={problem} />
    return !settings.loading && <WorkingLayout />
  }

  return (
    <>
      {/* The layout stays as it is behind the lock, with all that isn't saved yet. */}
      <div
        inert={isLocked}
        onFocusCapture={noteFocus}
        className={cn('h-full', isLocked && 'invisible')}
      >
        {content()}
        <Announcer />
      </div>
      <LibraryDialogs />
      <OvertakenDialog />
      <LeaveQuestion />
      {closeQuestion}
      <RefusalDialog />
      {isLocked && (
        <LayersWait value={false}>
          <LockScreen />
        </LayersWait>
      )}
    </>
  )
}

/** After unlocking, the focus goes back to where it was, unless an open dialog has it already. */
function useFocusAfterLock(isLocked: boolean) {
  const lastFocused = useRef<HTMLElement>(null)
  useEffect(() => {
    if (isLocked) return
    if (document.activeElement === document.body) lastFocused.current?.focus()
    keepFocusInScreen()
  }, [isLocked])
  return (event: FocusEvent<HTMLElement>) => {
    lastFocused.current = event.target
  }
}
