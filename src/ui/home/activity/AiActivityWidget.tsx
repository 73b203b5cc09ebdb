import { Sparkles } from 'lucide-react'
import { type ReactNode, useId } from 'react'
import { AI_PROVIDERS } from '../../../shared/ai/providers.ts'
import type { AiActivitySummary, RecentAiRun } from '../../../shared/ai/runs.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { RovingRows } from '../../foundation/table/RovingRows.tsx'
import { useAnswer } from '../../foundation/useAnswer.ts'
import { useLastShown } from '../../foundation/useLastShown.ts'
import { blockToEntry, promptToEntry } from '../../library/entries/entries.ts'
import { EmptyWidget } from '../EmptyWidget.tsx'
import { ArtifactRowMini } from '../lists/ArtifactRowMini.tsx'
import type { WidgetProps } from '../widgetProps.ts'
import { type ActivityPeriod, activitySince, PERIODS } from './activityPeriod.ts'
import {
  activityFigures,
  countText,
  missingItemLabel,
  runDay,
  runsHeading,
} from './activityTexts.ts'

const RECENT_LIMIT = 5

/** What AI assist has done in a period, as it was when Home opened. */
export function AiActivityWidget({ widget }: WidgetProps) {
  const { activityPeriod: period } = widget.config
  const { answer } = useAnswer(async () => {
    const range = { since: activitySince(period), recentLimit: RECENT_LIMIT }
    return { period, summary: await apiClient.ai.activity(range).catch(() => null) }
  }, [period])
  // While another period is read, the last one stays.
  const { shown } = useLastShown(answer ?? null)

  if (!shown) return <div aria-busy className="flex-1" />
  const { summary } = shown
  if (!summary) return <EmptyWidget>Couldn't load AI assist activity.</EmptyWidget>
  if (summary.runs === 0) return <EmptyWidget>{PERIODS[shown.period].empty}</EmptyWidget>
  return (
    <div className="flex min-h-0 flex-1 gap-x-6 gap-y-4 px-4 pb-3 @max-[28rem]/widget:flex-col @max-[28rem]/widget:overflow-y-auto">
      <div className="min-w-0 flex-3 overflow-y-auto @max-[28rem]/widget:flex-none @max-[28rem]/widget:overflow-visible">
        <Runs period={shown.period} summary={summary} />
        <Tokens summary={summary} />
      </div>
      <Part
        title="Recently improved"
        className="min-w-0 flex-2 overflow-y-auto @max-[28rem]/widget:flex-none @max-[28rem]/widget:overflow-visible"
      >
        {summary.recentAccepted.length === 0 ? (
          <p className="text-text-2">No accepted suggestions in this period.</p>
        ) : (
          <RovingRows className="-mx-2">
            {summary.recentAccepted.map((run) => (
              <RecentRun key={run.id} run={run} />
            ))}
          </RovingRows>
        )}
      </Part>
    </div>
  )
}

interface PartProps {
  title: string
  /** Its accessible name, where the title says more. */
  name?: string
  className?: string
  children: ReactNode
}

function Part({ title, name, className, children }: PartProps) {
  const titleId = useId()
  return (
    <section aria-label={name} aria-labelledby={name ? undefined : titleId} className={className}>
      <h3 id={titleId} className="py-1 text-caption text-text-3">
        {title}
      </h3>
      {children}
    </section>
  )
}

function Runs({ period, summary }: { period: ActivityPeriod; summary: AiActivitySummary }) {
  return (
    <Part name="Runs" title={runsHeading(period)}>
      <ul className="grid grid-cols-[repeat(3,auto)] gap-x-3 gap-y-1.5 @max-[18rem]/widget:grid-cols-2">
        {activityFigures(summary).map(({ label, value }) => (
          <li key={label}>
            <span className="sr-only">
              {label}: {value}
            </span>
            <span aria-hidden className="block text-title font-semibold tabular-nums">
              {value}
            </span>
            <span dir="auto" aria-hidden className="block truncate text-caption text-text-2">
              {label}
            </span>
          </li>
        ))}
      </ul>
    </Part>
  )
}

function Tokens({ summary: { providers } }: { summary: AiActivitySummary }) {
  const hasEstimates = providers.some(({ includesEstimates }) => includesEstimates)
  const hasReasoning = providers.some(({ reasoningTokens }) => reasoningTokens > 0)
  const columns = ['Sent', 'Received', ...(hasReasoning ? ['Reasoning'] : [])]
  return (
    <Part
      name="Tokens"
      title={`Tokens (${hasEstimates ? 'includes estimates' : 'as reported by each provider'})`}
      className="mt-1.5"
    >
      <table className="w-full text-caption tabular-nums [&_td]:text-right [&_th]:font-normal">
        <thead className="border-b text-text-2">
          <tr>
            <th className="py-1 text-left">Provider</th>
            {columns.map((column) => (
              <th key={column} className="py-1 pl-3 text-right">
                {column}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {providers.map(({ provider, inputTokens, outputTokens, reasoningTokens }) => (
            <tr key={provider}>
              <th scope="row" className="py-1 text-left">
                {AI_PROVIDERS[provider]?.label ?? provider}
              </th>
              <td>{countText(inputTokens)}</td>
              <td>{countText(outputTokens)}</td>
              {hasReasoning && <td>{countText(reasoningTokens)}</td>}
            </tr>
          ))}
        </tbody>
      </table>
    </Part>
  )
}

function RecentRun({ run }: { run: RecentAiRun }) {
  const { blocks, prompts } = useAppData()
  const block = run.target === 'block' && blocks.find(({ id }) => id === run.itemId)
  const prompt = run.target !== 'block' && prompts.find(({ id }) => id === run.itemId)
  const entry = block ? blockToEntry(block) : prompt ? promptToEntry(prompt) : null
  const day = <span className="shrink-0 text-text-2 tabular-nums">{runDay(run)}</span>
  if (entry) return <ArtifactRowMini entry={entry}>{day}</ArtifactRowMini>
  return (
    <p className="flex items-start gap-2.5 px-2 py-1.75 text-text-3">
      <Sparkles aria-hidden className="my-0.5" />
      <span dir="auto" className="min-w-0 flex-1 truncate">
        {missingItemLabel(run)}
      </span>
      {day}
    </p>
  )
}
