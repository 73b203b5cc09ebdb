import type { WidgetConfig } from '../../../shared/home/widgets.ts'
import { ToggleRow } from '../../foundation/controls/ToggleRow.tsx'
import type { WidgetProps } from '../widgetProps.ts'

interface ConfigSwitchProps extends WidgetProps {
  /** Ends its id, which begins with the widget's. */
  name: string
  label: string
  note?: string
  isOn: (config: WidgetConfig) => boolean
  turn: (config: WidgetConfig, on: boolean) => WidgetConfig
}

/** A line of a widget's options that turns one thing on and off. */
export function ConfigSwitch({
  widget: { id, config },
  onConfigChange,
  name,
  isOn,
  turn,
  ...look
}: ConfigSwitchProps) {
  return (
    <ToggleRow
      id={`${id}-${name}`}
      checked={isOn(config)}
      // Pressed twice, it ends as it was, also while the first press is still being stored.
      onChange={() => onConfigChange((latest) => turn(latest, !isOn(latest)))}
      {...look}
    />
  )
}
