// Times as the interface writes them: in the person's language and time zone, and nothing for
// a text that is no time.

const dateFormatter = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium' })
const longDateFormatter = new Intl.DateTimeFormat(undefined, { dateStyle: 'long' })
const numericDateFormatter = new Intl.DateTimeFormat(undefined, { dateStyle: 'short' })
const timeFormatter = new Intl.DateTimeFormat(undefined, {
  dateStyle: 'medium',
  timeStyle: 'short',
})
const relativeFormatter = new Intl.RelativeTimeFormat(undefined, { numeric: 'auto' })

const MINUTE = 60
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

/** The day alone. */
export const dateLabel = oncePerDay((date) => dateFormatter.format(date))

/** The day in every spelling that a search may use. */
export const dateSearchTokens = oncePerDay((date) =>
  [dateFormatter, longDateFormatter, numericDateFormatter]
    .map((formatter) => formatter.format(date))
    .concat(localIsoDate(date))
    .join(' '),
)

/** The day and the time of day. */
export function timeLabel(time: string): string {
  const date = new Date(time)
  return Number.isNaN(date.getTime()) ? '' : timeFormatter.format(date)
}

/** How long ago a time is; from a week on, the time itself. */
export function whenLabel(time: string, now: Date = new Date()): string {
  const seconds = Math.round((Date.parse(time) - now.getTime()) / 1000)
  const distance = Math.abs(seconds)
  if (distance < MINUTE) return 'just now'
  if (distance < HOUR) return relativeFormatter.format(Math.round(seconds / MINUTE), 'minute')
  if (distance < DAY) return relativeFormatter.format(Math.round(seconds / HOUR), 'hour')
  if (distance < 7 * DAY) return relativeFormatter.format(Math.round(seconds / DAY), 'day')
  return timeLabel(time)
}

function localIsoDate(date: Date): string {
  const year = String(date.getFullYear()).padStart(4, '0')
  const month = String(date.getMonth() + 1).padStart(2, '0')
  const day = String(date.getDate()).padStart(2, '0')
  return `${year}-${month}-${day}`
}

/** Formatting is slow, and thousands of items share a few hundred days. */
function oncePerDay(format: (date: Date) => string): (time: string) => string {
  const texts = new Map<number, string>()
  return (time) => {
    const date = new Date(time)
    if (Number.isNaN(date.getTime())) return ''
    const day = (date.getFullYear() * 12 + date.getMonth()) * 31 + date.getDate()
    const text = texts.get(day) ?? format(date)
    texts.set(day, text)
    return text
  }
}
