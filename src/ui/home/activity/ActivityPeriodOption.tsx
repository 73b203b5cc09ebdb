import { ACTIVITY_PERIODS } from '../../../shared/home/widgets.ts'
import { Label } from '../../foundation/controls/Label.tsx'
import { OptionSelect } from '../../foundation/controls/OptionSelect.tsx'
import type { WidgetProps } from '../widgetProps.ts'
import { PERIODS } from './activityPeriod.ts'

export function ActivityPeriodOption({ widget, onConfigChange }: WidgetProps) {
  const id = `${widget.id}-activity-period`
  return (
    <div className="flex items-center justify-between gap-3">
      <Label htmlFor={id}>Period</Label>
      <OptionSelect
        id={id}
        className="h-8 w-36"
        value={widget.config.activityPeriod}
        options={ACTIVITY_PERIODS.map((period) => ({
          value: period,
          label: PERIODS[period].label,
        }))}
        onChange={(activityPeriod) => onConfigChange((latest) => ({ ...latest, activityPeriod }))}
      />
    </div>
  )
}
