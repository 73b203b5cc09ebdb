import type { ACTIVITY_PERIODS } from '../../../shared/home/widgets.ts'

export type ActivityPeriod = (typeof ACTIVITY_PERIODS)[number]

const DAY_MS = 86_400_000

export const PERIODS: Readonly<Record<ActivityPeriod, { label: string; empty: string }>> = {
  month: { label: 'This month', empty: 'No AI assist runs this month.' },
  '30d': { label: 'Last 30 days', empty: 'No AI assist runs in the last 30 days.' },
  all: { label: 'All time', empty: 'No AI assist runs yet.' },
}

/** When a period began, as the back end is asked; undefined: with the first run. */
export function activitySince(period: ActivityPeriod, now = new Date()): string | undefined {
  switch (period) {
    case 'month':
      return new Date(now.getFullYear(), now.getMonth(), 1).toISOString()
    case '30d':
      return new Date(now.getTime() - 30 * DAY_MS).toISOString()
    case 'all':
      return undefined
  }
}
