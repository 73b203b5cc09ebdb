import {
  type HomeWidget,
  RESIZABLE_WIDGETS,
  WIDGET_CONFIG_CAPABILITIES,
} from '../../shared/home/widgets.ts'
import { Label } from '../foundation/controls/Label.tsx'
import { LimitInput } from '../foundation/controls/LimitInput.tsx'
import { useFeature } from '../foundation/state/useSettings.tsx'
import { ActivityPeriodOption } from './activity/ActivityPeriodOption.tsx'
import { ConfigSwitch } from './options/ConfigSwitch.tsx'
import { GraphOptions } from './options/GraphOptions.tsx'
import { KindOptions } from './options/KindOptions.tsx'
import { SizeOptions } from './options/SizeOptions.tsx'
import { SortOptions } from './options/SortOptions.tsx'
import { QuickLaunchCustomize } from './quickLaunch/QuickLaunchCustomize.tsx'
import { StatsOptions } from './stats/StatsOptions.tsx'
import type { HomeLayout } from './useHomeLayout.ts'
import type { WidgetProps } from './widgetProps.ts'

const LIMIT_MAX = 100

/** What can be set about a widget. Each control saves at once. */
export function WidgetOptions({ widget, layout }: { widget: HomeWidget; layout: HomeLayout }) {
  const { id, type, config } = widget
  const hasMarks = useFeature('favoritesRatings')
  if (type === 'quickLaunch') return <QuickLaunchCustomize widgetId={id} />

  const option: WidgetProps = {
    widget,
    onConfigChange: (change) => layout.updateWidgetConfig(id, change),
  }
  if (type === 'stats') return <StatsOptions {...option} />

  const can = WIDGET_CONFIG_CAPABILITIES[type]
  return (
    <div className="flex flex-col gap-3">
      {can.showType && (
        <div>
          <ConfigSwitch
            name="show-type"
            label="Show kind"
            isOn={({ showType }) => showType}
            turn={(config, showType) => ({ ...config, showType })}
            {...option}
          />
          {can.showMetadata && hasMarks && (
            <ConfigSwitch
              name="show-metadata"
              label="Show favorite/rating"
              isOn={({ showMetadata }) => showMetadata}
              turn={(config, showMetadata) => ({ ...config, showMetadata })}
              {...option}
            />
          )}
        </div>
      )}
      {can.kindFilter && <KindOptions {...option} />}
      {can.sortDir && <SortOptions {...option} canPickKey={can.sortKeyPicker} />}
      {can.limit && (
        <div className="flex items-center justify-between">
          <Label htmlFor={`${id}-limit`}>Show how many</Label>
          <LimitInput
            id={`${id}-limit`}
            value={config.limit}
            min={1}
            max={LIMIT_MAX}
            commitOnDone
            onCommit={(limit) => option.onConfigChange((latest) => ({ ...latest, limit }))}
          />
        </div>
      )}
      {RESIZABLE_WIDGETS[type] && <SizeOptions widget={widget} layout={layout} />}
      {can.activityPeriod && <ActivityPeriodOption {...option} />}
      {can.graphShow && <GraphOptions {...option} />}
      {can.sankeyReversed && (
        <ConfigSwitch
          name="sankey-reversed"
          label="Reverse (Prompts → Blocks)"
          isOn={({ sankeyReversed }) => sankeyReversed}
          turn={(config, sankeyReversed) => ({ ...config, sankeyReversed })}
          {...option}
        />
      )}
    </div>
  )
}
