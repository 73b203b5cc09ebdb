import type { WebHistoryEntry } from '../../../../shared/web/webTabs.ts'

interface DayOfVisits {
  label: string
  entries: WebHistoryEntry[]
}

/** Groups visits by the days of the person's calendar; they come newest first. */
export function groupByDay(
  entries: readonly WebHistoryEntry[],
  now = new Date(),
  locale?: string,
): DayOfVisits[] {
  const yesterday = new Date(now)
  yesterday.setDate(now.getDate() - 1)
  const names = new Map([
    [now.toDateString(), 'Today'],
    [yesterday.toDateString(), 'Yesterday'],
  ])
  const format = new Intl.DateTimeFormat(locale, {
    weekday: 'long',
    day: 'numeric',
    month: 'long',
    year: 'numeric',
  })
  const days = Map.groupBy(entries, ({ visitedAt }) => new Date(visitedAt).toDateString())
  return [...days].map(([day, visits]) => ({
    label: names.get(day) ?? format.format(new Date(visits[0]!.visitedAt)),
    entries: visits,
  }))
}
