/*
 * Lists the chosen stats, each with its label, an explaining tooltip and its figure. The figures
 * are computed from the library that Home counts, while the widget's own `statsSelection` and the
 * offered stats together decide which rows appear.
 */
import { Tooltip, TooltipContent, TooltipTrigger } from '../../foundation/controls/Tooltip.tsx'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { EmptyWidget } from '../EmptyWidget.tsx'
import { useHomeLibrary } from '../useHomeLibrary.ts'
import type { WidgetProps } from '../widgetProps.ts'
import { computeStats } from './statistics.ts'
import { useOfferedStats } from './useOfferedStats.ts'

const EXPLAIN_AFTER_MS = 300

export function StatsWidget({ widget }: WidgetProps) {
  const { statsSelection } = widget.config
  const values = computeStats(useHomeLibrary())
  // A chosen stat whose feature is off is hidden here but stays in the configuration, so it is
  // back once the feature is.
  const shown = useOfferedStats().filter(({ key }) => statsSelection[key])
  // Both early returns stand below the hooks, which React needs in the same order on each render.
  if (useAppData().loading) return null
  if (shown.length === 0) {
    return <EmptyWidget>No stats selected — pick some in Configure.</EmptyWidget>
  }
  // Screen readers get label and figure as one phrase from the `sr-only` text; the visible pair is
  // `aria-hidden` so that it isn't read twice.
  return (
    <ul className="min-h-0 flex-1 scrolls-4 pb-2">
      {shown.map(({ key, label, description }) => (
        <li key={key} className="flex items-baseline justify-between gap-3 py-1.75">
          <span className="sr-only">
            {label}: {values[key]}
          </span>
          <Tooltip delayDuration={EXPLAIN_AFTER_MS} disableHoverableContent>
            <TooltipTrigger asChild>
              <span
                dir="auto"
                aria-hidden
                className="truncate text-text-2 underline decoration-line-2 decoration-dotted underline-offset-4"
              >
                {label}
              </span>
            </TooltipTrigger>
            <TooltipContent align="start">{description}</TooltipContent>
          </Tooltip>
          <span aria-hidden className="shrink-0 font-semibold tabular-nums">
            {values[key]}
          </span>
        </li>
      ))}
    </ul>
  )
}
