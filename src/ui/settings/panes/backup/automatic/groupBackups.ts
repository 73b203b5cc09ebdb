/*
 * Turns a flat list of backups into days, each split by computer, and words sizes for display. The
 * list is sorted once at the start; both groupings keep the order in which they meet items, so
 * days, computers and files all come out newest first.
 */
import type { BackupFileInfo } from '../../../../../shared/backups.ts'
import { compareCodeUnits } from '../../../../../shared/compareCodeUnits.ts'

const DAY_MS = 86_400_000

export interface BackupDay {
  label: string
  devices: { deviceName: string; files: BackupFileInfo[] }[]
}

/** Backups by day and computer, the newest first. */
export function groupBackups(files: readonly BackupFileInfo[], now: Date): BackupDay[] {
  // The arguments are swapped to put the latest first. Comparing text works because ISO times of
  // the same form sort as their moments do. toSorted leaves the caller's list alone.
  const newestFirst = files.toSorted((a, b) => compareCodeUnits(b.createdAt, a.createdAt))
  // Keyed by the number of milliseconds, since two Date objects for the same day would count as
  // different keys in a Map.
  const days = Map.groupBy(newestFirst, ({ createdAt }) => dayStart(new Date(createdAt)).getTime())
  return [...days].map(([day, files]) => ({
    label: dayLabel(new Date(day), now),
    devices: [...Map.groupBy(files, ({ deviceName }) => deviceName)].map(([deviceName, files]) => ({
      deviceName,
      files,
    })),
  }))
}

/**
 * Compares two local midnights. Over a day of 23 hours the quotient is about 0.96, which still
 * rounds to 1 and gives "Yesterday". Older days get a date, with the year only if it isn't the
 * current one.
 */
function dayLabel(day: Date, now: Date): string {
  // Rounded, since some days have an hour more or less.
  const age = Math.round((dayStart(now).getTime() - day.getTime()) / DAY_MS)
  if (age === 0) return 'Today'
  if (age === 1) return 'Yesterday'
  return day.toLocaleDateString(undefined, {
    weekday: 'long',
    month: 'long',
    day: 'numeric',
    ...(day.getFullYear() !== now.getFullYear() && { year: 'numeric' }),
  })
}

function dayStart(time: Date): Date {
  // Local midnight, so a day here is the user's day and not the UTC day of the stored time.
  return new Date(time.getFullYear(), time.getMonth(), time.getDate())
}

/**
 * Examples: 1023 gives "1023 bytes", 1536 gives "2 KB" and 1,572,864 gives "1.5 MB". Megabytes are
 * the largest unit.
 */
export function sizeLabel(bytes: number): string {
  if (bytes < 1024) return `${bytes} bytes`
  if (bytes < 1024 * 1024) return `${Math.max(1, Math.round(bytes / 1024))} KB`
  return `${(bytes / 1_048_576).toFixed(1)} MB`
}
