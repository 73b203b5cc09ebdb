// A list draws many of them: to make a formatter takes much longer than to use it.
const timeOfDay = new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' })
const day = new Intl.DateTimeFormat(undefined, { month: 'short', day: 'numeric' })
const dayOfYear = new Intl.DateTimeFormat(undefined, {
  month: 'short',
  day: 'numeric',
  year: 'numeric',
})

/** When a chat was last used: the time of today, else the day. */
export function lastActive(time: string): string {
  const now = new Date()
  const date = new Date(time)
  if (date.toDateString() === now.toDateString()) return timeOfDay.format(date)
  return (date.getFullYear() === now.getFullYear() ? day : dayOfYear).format(date)
}
