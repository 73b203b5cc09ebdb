import type { NotificationAction, NotificationItem } from '../../../shared/schemas/notifications.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { useNavigation } from '../../foundation/state/useNavigation.tsx'

/** Does what a button of a notification says; "close" when the panel has done its work with it. */
type CarryOut = () => Promise<'close' | undefined>

/** Gives what an action does; nothing for one that leads to a part this version doesn't have. */
export function useNotificationActions() {
  const { refresh } = useLibraries()
  const { openSearchTarget, openSettings } = useNavigation()

  return (item: NotificationItem, { intent }: NotificationAction): CarryOut | undefined => {
    switch (intent) {
      case 'dismiss-notice':
        return async () => {
          await apiClient.notifications.dismiss(item.id)
          await refresh()
          return undefined
        }
      case 'check-for-updates':
        return async () => {
          openSettings({ pane: 'general', section: 'updates' })
          await window.brindleWick?.updates.check()
          await refresh()
          return undefined
        }
      case 'open-item': {
        const { entityType, id } = item.data
        if (entityType !== 'block' && entityType !== 'prompt') return
        return async () => {
          await openSearchTarget({ kind: entityType, id: String(id) })
          await refresh()
          return 'close'
        }
      }
    }
  }
}
