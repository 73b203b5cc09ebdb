/*
 * Maps the requests under /backup to the backup functions: status, settings, a run at once, the
 * list of files, the contents of a backup and restoring.
 */
import {
  BackupContentsSchema,
  BackupRestoreSchema,
  BackupSettingsPatchSchema,
} from '../../../shared/schemas/backups.ts'
import { openBackupContents } from '../../backup/contents.ts'
import { listBackups } from '../../backup/listing.ts'
import { restoreFromBackup } from '../../backup/restore.ts'
import { getBackupStatus, runBackup } from '../../backup/run.ts'
import { updateBackupSettings } from '../../backup/settings.ts'
import { route } from '../route.ts'

/**
 * A `folder` that isn't a single text is treated as not given. runBackup is wrapped so that it
 * doesn't receive the request as an argument.
 */
export const backupRoutes = [
  route('GET', '/backup', {}, getBackupStatus),
  route('PATCH', '/backup', { body: BackupSettingsPatchSchema }, ({ body }) =>
    updateBackupSettings(body),
  ),
  route('POST', '/backup/now', {}, () => runBackup()),
  route('GET', '/backup/files', {}, ({ query: { folder } }) =>
    listBackups(typeof folder === 'string' ? folder : undefined),
  ),
  route('POST', '/backup/contents', { body: BackupContentsSchema }, ({ body }) =>
    openBackupContents(body),
  ),
  route('POST', '/backup/restore', { body: BackupRestoreSchema }, ({ body }) =>
    restoreFromBackup(body),
  ),
]
