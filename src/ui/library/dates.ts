// Dates as the lists show them and the searches find them: in the person's language and
// time zone.

const dateFormatter = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium' })
const longDateFormatter = new Intl.DateTimeFormat(undefined, { dateStyle: 'long' })
const numericDateFormatter = new Intl.DateTimeFormat(undefined, { dateStyle: 'short' })

/** The date of an ISO time, as lists show it. */
export const dateLabel = oncePerDay((date) => dateFormatter.format(date))

/** The date of an ISO time in every spelling that a search may use. */
export const dateSearchTokens = oncePerDay((date) =>
  [dateFormatter, longDateFormatter, numericDateFormatter]
    .map((formatter) => formatter.format(date))
    .concat(localIsoDate(date))
    .join(' '),
)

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
