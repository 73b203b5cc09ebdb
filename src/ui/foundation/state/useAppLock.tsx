import { createContext, type ReactNode, useEffect, useEffectEvent, useState } from 'react'
import type { KitInput } from '../../../shared/schemas/kits.ts'
import { apiClient } from '../api/apiClient.ts'
import { useTopDialogRead } from '../controls/Dialog.tsx'
import { LayersWait } from '../controls/layers.ts'
import { useRequired } from './useRequired.ts'
import { useSettings } from './useSettings.tsx'

const ACTIVITY = ['pointerdown', 'keydown', 'wheel', 'touchstart'] as const

interface AppLock {
  isLocked: boolean
  /** Gives whether the password was right. */
  attemptUnlock(password: string): Promise<boolean>
  /** For who forgot the password: the recovery kit opens it, under a new one. */
  unlockWithKit(kit: KitInput, newPassword: string): Promise<void>
  /** Locks at once, when the person has turned the lock on. */
  lock(): void
}

const AppLockContext = createContext<AppLock | null>(null)

export function useAppLock(): AppLock {
  return useRequired(AppLockContext, 'useAppLock', 'AppLockProvider')
}

export function AppLockProvider({ children }: { children: ReactNode }) {
  const { settings, loading, applyRemoteSettings } = useSettings()
  const { appLockEnabled, autoLockMinutes } = settings
  const [unlocked, setUnlocked] = useState(false)
  // Who turns the lock on is at work, and stays in.
  if (!loading && !appLockEnabled && !unlocked) setUnlocked(true)

  const isLocked = appLockEnabled && !unlocked
  const lock = () => setUnlocked(!appLockEnabled)
  useIdleTimer(appLockEnabled && !isLocked ? autoLockMinutes : null, lock)
  useTopDialogRead(isLocked)

  async function attemptUnlock(password: string) {
    const { valid } = await apiClient.appLock.verify(password)
    if (valid) setUnlocked(true)
    return valid
  }

  async function unlockWithKit(kit: KitInput, newPassword: string) {
    applyRemoteSettings(await apiClient.appLock.resetWithKit(kit, newPassword))
    setUnlocked(true)
  }

  return (
    <AppLockContext value={{ isLocked, attemptUnlock, unlockWithKit, lock }}>
      {/* Around all that may open one: an open dialog would keep the keyboard from the lock screen. */}
      <LayersWait value={isLocked}>{children}</LayersWait>
    </AppLockContext>
  )
}

/** Calls back after so many minutes without a key, click, wheel or touch; never for 0 or null. */
function useIdleTimer(minutes: number | null, onIdle: () => void) {
  const answerIdle = useEffectEvent(onIdle)
  useEffect(() => {
    if (!minutes) return
    let lastActivity = Date.now()
    // By the clock, since a timer stands still while the computer sleeps.
    const isIdle = () => Date.now() - lastActivity >= minutes * 60_000
    function noteActivity() {
      if (!isIdle()) lastActivity = Date.now()
    }
    const timer = setInterval(() => {
      // A clock that is set back must not keep the window open for longer.
      lastActivity = Math.min(lastActivity, Date.now())
      if (isIdle()) answerIdle()
    }, 1000)
    // The window hears nothing of what is done in a web tab.
    const stopWebInput = window.brindleWick?.web.onInput(noteActivity)
    for (const event of ACTIVITY) {
      window.addEventListener(event, noteActivity, { passive: true, capture: true })
    }
    return () => {
      clearInterval(timer)
      stopWebInput?.()
      for (const event of ACTIVITY) {
        window.removeEventListener(event, noteActivity, { capture: true })
      }
    }
  }, [minutes])
}
