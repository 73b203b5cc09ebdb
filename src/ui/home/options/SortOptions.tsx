/*
 * Renders the choice of what a list sorts by and in which direction. Both controls write one field
 * over the latest config and leave the rest as it is. The caller decides with canPickKey whether
 * the key can be chosen; without it the direction remains.
 */
import type { WidgetConfig } from '../../../shared/home/widgets.ts'
import { OptionSelect } from '../../foundation/controls/OptionSelect.tsx'
import { Segments } from '../../foundation/controls/Segments.tsx'
import { useFeature } from '../../foundation/state/useSettings.tsx'
import type { WidgetProps } from '../widgetProps.ts'
import { OptionGroup } from './OptionGroup.tsx'

type SortKey = WidgetConfig['sortKey']

/**
 * The Record type makes a new sort key a type error until it has a label here.
 */
const SORT_KEY_LABELS: Record<SortKey, string> = {
  name: 'Name',
  updatedAt: 'Last updated',
  rating: 'Rating',
}
const DIRECTIONS = [
  { value: 'asc', label: 'Asc' },
  { value: 'desc', label: 'Desc' },
] as const

/** Rankings always sort by their count; only the direction can be chosen. */
export function SortOptions({
  widget: { config },
  onConfigChange,
  canPickKey,
}: WidgetProps & { canPickKey: boolean }) {
  const hasRatings = useFeature('favoritesRatings')
  // The order of SORT_KEY_LABELS is the order in the menu. With favoritesRatings off, Name and
  // Last updated remain.
  const keys = (Object.keys(SORT_KEY_LABELS) as SortKey[]).filter(
    (key) => key !== 'rating' || hasRatings,
  )
  return (
    <OptionGroup title="Sort by">
      <div className="flex items-center gap-2">
        {canPickKey && (
          <OptionSelect
            aria-label="Sort by"
            className="h-8"
            value={config.sortKey}
            options={keys.map((key) => ({ value: key, label: SORT_KEY_LABELS[key] }))}
            onChange={(sortKey) => onConfigChange((latest) => ({ ...latest, sortKey }))}
          />
        )}
        <Segments
          label="Direction"
          segments={DIRECTIONS}
          value={config.sortDir}
          onChange={(sortDir) => onConfigChange((latest) => ({ ...latest, sortDir }))}
        />
      </div>
    </OptionGroup>
  )
}
