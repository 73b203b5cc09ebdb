/**
 * Turns a time into a short label in the browser's language, apart from the fixed English "just
 * now".
 */
const relative = new Intl.RelativeTimeFormat(undefined, { numeric: 'auto' })
const absolute = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' })

const MINUTE = 60
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

/** How long ago a time is; from a week on, the time itself. */
export function whenLabel(time: string, now: Date = new Date()): string {
  const date = new Date(time)
  // An unreadable time must end here, since `format` throws on an invalid date.
  if (Number.isNaN(date.getTime())) return ''
  const seconds = Math.round((date.getTime() - now.getTime()) / 1000)
  const distance = Math.abs(seconds)
  if (distance < MINUTE) return 'just now'
  // The sign survives the rounding: 120 seconds ago gives -2, a past time, and 120 seconds ahead
  // gives 2.
  if (distance < HOUR) return relative.format(Math.round(seconds / MINUTE), 'minute')
  if (distance < DAY) return relative.format(Math.round(seconds / HOUR), 'hour')
  if (distance < 7 * DAY) return relative.format(Math.round(seconds / DAY), 'day')
  return absolute.format(date)
}
