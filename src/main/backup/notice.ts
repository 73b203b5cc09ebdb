/*
 * Turns the error stored for the last backup into a single notification, or into none without a
 * folder or an error. It is worked out from the config at each call and no state is kept here, so
 * whatever clears lastError also clears the notification.
 */
import type { NotificationItem } from '../../shared/schemas/notifications.ts'
import { registerNotificationSource } from '../notices/notifications.ts'
import { BACKUP_MESSAGES } from './backupError.ts'
import { readBackupConfig } from './config.ts'

/** What lies in the library's own disk says itself what to do. */
const OF_BACKUPS: readonly string[] = Object.values(BACKUP_MESSAGES)
/**
 * A message's own full stop is taken off before this is joined to it, so “Disk full.” and “Disk
 * full” both begin “Disk full. Check that”.
 */
const ADVICE = 'Check that the folder is available, then choose “Back up now” in Settings.'

export function installBackupNotifications() {
  registerNotificationSource('backups', backupNotifications)
}

/** It goes with the next backup that succeeds, or with another folder. */
export function backupNotifications(): NotificationItem[] {
  const { folder, lastError, lastAttemptAt } = readBackupConfig()
  if (!folder || !lastError) return []
  return [
    {
      id: 'backup:failed',
      kind: 'action',
      source: 'backups',
      code: 'backup-failed',
      title: 'Your last backup didn’t finish',
      message: OF_BACKUPS.includes(lastError)
        ? `${lastError.replace(/\.$/, '')}. ${ADVICE}`
        : lastError,
      libraryId: null,
      libraryName: null,
      createdAt: lastAttemptAt ?? new Date().toISOString(),
      guide: 'backups',
      actions: [{ intent: 'open-backup-settings', label: 'Open backup settings', primary: true }],
      data: {},
    },
  ]
}
