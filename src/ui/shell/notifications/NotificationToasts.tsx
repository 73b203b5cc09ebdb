import { Info, X } from 'lucide-react'
import { use, useEffect, useState } from 'react'
import type { NotificationItem } from '../../../shared/schemas/notifications.ts'
import { IconButton } from '../../foundation/controls/IconButton.tsx'
import { LayersWait } from '../../foundation/controls/layers.ts'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { readSeen, writeSeen } from './seenNotifications.ts'

const TOAST_MS = 6000
const MOST_TOASTS = 3

/** Shows new notifications that only inform, for a few seconds each. */
export function NotificationToasts() {
  const { notifications } = useLibraries()
  const [toasts, setToasts] = useState<NotificationItem[]>([])
  // Behind the lock nobody sees them: they come afterwards.
  const isLocked = use(LayersWait)

  useEffect(() => {
    if (isLocked) return
    const infos = notifications.filter(({ kind }) => kind === 'info')
    const seen = new Set(readSeen())
    const fresh = infos.filter(({ id }) => !seen.has(id))
    if (fresh.length === 0) return
    // Only what is still in the feed, or the list would grow for ever.
    writeSeen(infos.map(({ id }) => id))
    setToasts((shown) => [...shown, ...fresh].slice(-MOST_TOASTS))
  }, [notifications, isLocked])

  useEffect(() => {
    if (toasts.length === 0 || isLocked) return
    const timer = setTimeout(() => setToasts((shown) => shown.slice(1)), TOAST_MS)
    return () => clearTimeout(timer)
  }, [toasts, isLocked])

  return (
    <ul
      aria-live="polite"
      aria-label="New notifications"
      className="flex w-80 max-w-full flex-col gap-2"
    >
      {toasts.map((toast) => (
        <li
          key={toast.id}
          className="pointer-events-auto flex animate-menu-in items-start gap-2 rounded-card border bg-raised py-2.5 pr-2 pl-3 shadow-menu"
        >
          <Info aria-hidden className="mt-0.5 text-text-3" />
          <div className="min-w-0 flex-1 wrap-anywhere">
            <p className="font-strong">{toast.title}</p>
            <p className="text-small text-pretty text-text-2">{toast.message}</p>
          </div>
          <IconButton
            label="Dismiss"
            size="icon-row"
            onClick={() => setToasts((shown) => shown.filter(({ id }) => id !== toast.id))}
          >
            <X aria-hidden />
          </IconButton>
        </li>
      ))}
    </ul>
  )
}
