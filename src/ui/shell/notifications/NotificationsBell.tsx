import { Bell } from 'lucide-react'
import { useState } from 'react'
import type { NotificationItem } from '../../../shared/schemas/notifications.ts'
import {
  Dialog,
  DialogContent,
  DialogTitle,
  DialogTrigger,
} from '../../foundation/controls/Dialog.tsx'
import { IconButton } from '../../foundation/controls/IconButton.tsx'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { NotificationCard } from './NotificationCard.tsx'

/** Counts what waits for the person, and opens the panel with all notifications. */
export function NotificationsBell() {
  const { notifications } = useLibraries()
  const [open, setOpen] = useState(false)
  const toDo = notifications.filter(({ kind }) => kind === 'action')
  const earlier = notifications.filter(({ kind }) => kind === 'info')
  const count = toDo.length
  const close = () => setOpen(false)

  return (
    <Dialog open={open} onOpenChange={setOpen}>
      <DialogTrigger asChild>
        <IconButton
          label={count > 0 ? `Notifications, ${count} to do` : 'Notifications'}
          hint="Notifications"
          className="absolute top-2.5 right-4 z-10"
        >
          <Bell aria-hidden />
          {count > 0 && (
            <span className="absolute -top-0.5 -right-0.5 flex h-4 min-w-4 items-center justify-center rounded-full bg-ember-count px-1 text-caps font-semibold text-surface tabular-nums">
              {count > 99 ? '99+' : count}
            </span>
          )}
        </IconButton>
      </DialogTrigger>
      <DialogContent place="right" aria-describedby={undefined} data-notifications-panel>
        <DialogTitle className="px-5 py-4">Notifications</DialogTitle>
        <div className="min-h-0 flex-1 scrolls-4 pb-4">
          {notifications.length === 0 && <p className="px-1 text-text-3">You’re all caught up.</p>}
          <CardList title="To do" items={toDo} onClose={close} />
          <CardList title="Earlier" items={earlier} onClose={close} />
        </div>
      </DialogContent>
    </Dialog>
  )
}

interface CardListProps {
  title: string
  items: NotificationItem[]
  onClose: () => void
}

function CardList({ title, items, onClose }: CardListProps) {
  if (items.length === 0) return null
  return (
    <section className="not-first:mt-4">
      <h3 className="mb-1.5 px-1 text-caption font-medium text-text-3">{title}</h3>
      <ul className="flex flex-col gap-2">
        {items.map((item) => (
          <li key={item.id}>
            <NotificationCard item={item} onClose={onClose} />
          </li>
        ))}
      </ul>
    </section>
  )
}
