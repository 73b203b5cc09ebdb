import { randomUUID } from 'node:crypto'
import { cutText } from '../../shared/cutText.ts'

const FILE_PREFIX = 'Brindlewick backup - '
const BACKUP_EXTENSION = '.bwbackup'
const TEMPORARY_PREFIX = '.Brindlewick backup.'
const MAX_DEVICE_NAME = 60
const FILE_PATTERN =
  /^Brindlewick backup - (.+) - (\d{4})-(\d\d)-(\d\d) (\d\d)(\d\d)(\d\d)?Z(?: \(\d+\))?\.bwbackup$/s

/** `copy` counts the backups of one second. */
export function backupFileName(deviceName: string, startedAt: Date, copy = 1): string {
  const [day = '', time = ''] = startedAt.toISOString().slice(0, 19).split('T')
  const stamp = `${day} ${time.replaceAll(':', '')}Z`
  const number = copy === 1 ? '' : ` (${copy})`
  return `${FILE_PREFIX}${safeDeviceName(deviceName)} - ${stamp}${number}${BACKUP_EXTENSION}`
}

function safeDeviceName(name: string): string {
  const allowed = name
    .replace(/[<>:"/\\|?*\u0000-\u001f]/g, '')
    .replace(/\s+/g, ' ')
    .trim()
  const cut = cutText(allowed, MAX_DEVICE_NAME).replace(/[. ]+$/, '')
  return cut || 'This computer'
}

/** Null for any other file, and for a day or time that doesn't exist. */
export function parseBackupFileName(name: string): { deviceName: string; at: string } | null {
  const found = FILE_PATTERN.exec(name)
  if (!found) return null
  const [, deviceName = '', year, month, day, hours, minutes, seconds = '00'] = found
  const text = `${year}-${month}-${day}T${hours}:${minutes}:${seconds}.000Z`
  const time = new Date(text)
  const isReal = !Number.isNaN(time.getTime()) && time.toISOString() === text
  return isReal ? { deviceName, at: text } : null
}

/** For a file that is being written, and for the one that tries the folder. */
export function temporaryName(): string {
  return `${TEMPORARY_PREFIX}${randomUUID()}.tmp`
}

export function isTemporaryName(name: string): boolean {
  return name.startsWith(TEMPORARY_PREFIX) && name.endsWith('.tmp')
}
