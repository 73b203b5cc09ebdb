/** What both sides know of backups. */

export const BACKUP_FREQUENCIES = ['changes', 'daily', 'off'] as const
export type BackupFrequency = (typeof BACKUP_FREQUENCIES)[number]

export const DEFAULT_BACKUP_KEEP = 30
export const MAX_BACKUP_KEEP = 365

export type BackupStatus = {
  folder: string | null
  frequency: BackupFrequency
  keep: number
  lastBackupAt: string | null
  lastError: string | null
  /** How many texts and files the last backup lacks, since they can't be read here. */
  missing: number
  running: boolean
  /** The person has keys; a backup needs them. */
  identityExists: boolean
  deviceName: string
}

export type BackupFileInfo = {
  fileName: string
  deviceName: string
  createdAt: string
  sizeBytes: number
  thisDevice: boolean
  /** It was made with keys that this computer doesn't hold. */
  needsKit: boolean
}

type ItemCounts = { blocks: number; prompts: number }

export type BackupContentsInfo = {
  fileName: string
  createdAt: string
  deviceName: string
  libraries: {
    libraryId: string
    kind: 'personal' | 'team'
    name: string
    counts: ItemCounts
  }[]
}

export type RestoredLibrary = {
  libraryId: string
  kind: 'personal' | 'team'
  name: string
  counts: ItemCounts
}
