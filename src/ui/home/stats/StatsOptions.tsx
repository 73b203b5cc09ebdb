/*
 * Draws one switch for each offered stat. Turning one writes its key into the configuration's
 * `statsSelection` and keeps the other choices; a key that the selection lacks counts as off, as
 * it does in the widget.
 */
import { ConfigSwitch } from '../options/ConfigSwitch.tsx'
import { OptionGroup } from '../options/OptionGroup.tsx'
import type { WidgetProps } from '../widgetProps.ts'
import { useOfferedStats } from './useOfferedStats.ts'

export function StatsOptions(props: WidgetProps) {
  return (
    <OptionGroup title="Stats to show">
      {useOfferedStats().map(({ key, label }) => (
        <ConfigSwitch
          key={key}
          name={`stat-${key}`}
          label={label}
          isOn={({ statsSelection }) => statsSelection[key] ?? false}
          turn={(config, on) => ({
            ...config,
            statsSelection: { ...config.statsSelection, [key]: on },
          })}
          {...props}
        />
      ))}
    </OptionGroup>
  )
}
