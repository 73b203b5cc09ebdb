import { ACTIVITY_PERIODS } from '../../../shared/home/widgets.ts'
import { Label } from '../../foundation/controls/Label.tsx'
import {
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from '../../foundation/controls/Select.tsx'
import type { WidgetProps } from '../widgets.ts'
import { type ActivityPeriod, PERIODS } from './activityPeriod.ts'

export function ActivityPeriodOption({ widget, onConfigChange }: WidgetProps) {
  const id = `${widget.id}-activity-period`
  return (
    <div className="flex items-center justify-between gap-3">
      <Label htmlFor={id}>Period</Label>
      <Select
        value={widget.config.activityPeriod}
        onValueChange={(activityPeriod: ActivityPeriod) =>
          onConfigChange((latest) => ({ ...latest, activityPeriod }))
        }
      >
        <SelectTrigger id={id} className="h-8 w-36">
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          {ACTIVITY_PERIODS.map((period) => (
            <SelectItem key={period} value={period}>
              {PERIODS[period].label}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    </div>
  )
}
