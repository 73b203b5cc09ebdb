const formatter = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' })

/** The date and time of an ISO time, in the person's language. */
export function timeLabel(time: string): string {
  const date = new Date(time)
  return Number.isNaN(date.getTime()) ? '' : formatter.format(date)
}
