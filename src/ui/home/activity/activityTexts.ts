import type { AiActivitySummary, RecentAiRun } from '../../../shared/ai/runs.ts'
import { type ActivityPeriod, PERIODS } from './activityPeriod.ts'

const numberFormatter = new Intl.NumberFormat(undefined, { maximumFractionDigits: 0 })
const dayFormatter = new Intl.DateTimeFormat(undefined, { month: 'short', day: 'numeric' })

export function countText(count: number): string {
  return numberFormatter.format(count)
}

export function runDay({ createdAt }: RecentAiRun): string {
  return dayFormatter.format(new Date(createdAt))
}

export function runsHeading(period: ActivityPeriod): string {
  return `Runs · ${PERIODS[period].label}`
}

/** What the widget counts. Some figures only show when there are any. */
export function activityFigures({ runs, outcomes }: AiActivitySummary) {
  const { accepted, discarded, failed, noDecision, evaluated, answered } = outcomes
  const figures = [
    { label: 'Total', value: countText(runs) },
    { label: 'Accepted', value: countText(accepted) },
    { label: 'Discarded', value: countText(discarded) },
    { label: 'Failed', value: countText(failed) },
    { label: 'No decision', value: countText(noDecision) },
    { label: 'Evaluated', value: countText(evaluated) },
  ]
  if (answered > 0) figures.push({ label: 'Chat replies', value: countText(answered) })
  const decided = accepted + discarded
  if (decided > 0) {
    const rate = Math.round((accepted / decided) * 100)
    figures.push({ label: 'Acceptance rate', value: `${rate}%` })
  }
  return figures
}

/** Stands for an item that can't be opened any more. */
export function missingItemLabel({ target, itemId, itemName }: RecentAiRun): string {
  if (itemName) return itemName
  const kind = target === 'block' ? 'block' : target === 'markdownDoc' ? 'document' : 'prompt'
  return `${itemId === null ? 'Unsaved' : 'Deleted'} ${kind}`
}
