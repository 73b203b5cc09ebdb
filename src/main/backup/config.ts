import {
  BACKUP_FREQUENCIES,
  type BackupFrequency,
  DEFAULT_BACKUP_KEEP,
  MAX_BACKUP_KEEP,
} from '../../shared/backups.ts'
import { isPlainObject } from '../../shared/isPlainObject.ts'
import { readSetting, writeSetting } from '../storage/settingRows.ts'

const CONFIG_KEY = 'internal:backup'

export type BackupConfig = {
  folder: string | null
  frequency: BackupFrequency
  keep: number
  lastBackupAt: string | null
  lastAttemptAt: string | null
  lastError: string | null
  /** Changes wait for a backup. */
  dirty: boolean
  /** How many texts and files the last backup lacks. */
  missing: number
  /** The newest backup that lacks none; it is never deleted. */
  lastWhole: string | null
  /** Whose keys open the last backup: with others, it is time for the next. */
  personId: string | null
}

export function readBackupConfig(): BackupConfig {
  const stored = readSetting(CONFIG_KEY)
  const { frequency, keep, missing, ...rest } = isPlainObject(stored) ? stored : {}
  return {
    folder: textOrNull(rest.folder),
    frequency: BACKUP_FREQUENCIES.find((known) => known === frequency) ?? 'daily',
    keep: isCount(keep) && keep >= 1 ? Math.min(keep, MAX_BACKUP_KEEP) : DEFAULT_BACKUP_KEEP,
    lastBackupAt: textOrNull(rest.lastBackupAt),
    lastAttemptAt: textOrNull(rest.lastAttemptAt),
    lastError: textOrNull(rest.lastError),
    dirty: rest.dirty === true,
    missing: isCount(missing) ? missing : 0,
    lastWhole: textOrNull(rest.lastWhole),
    personId: textOrNull(rest.personId),
  }
}

export function writeBackupConfig(patch: Partial<BackupConfig>): BackupConfig {
  const config = { ...readBackupConfig(), ...patch }
  writeSetting(CONFIG_KEY, config)
  return config
}

function textOrNull(value: unknown): string | null {
  return typeof value === 'string' && value !== '' ? value : null
}

function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0
}
