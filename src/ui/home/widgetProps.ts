/*
 * Hands a widget its stored entry and the way to change its configuration.
 */
import type { HomeWidget } from '../../shared/home/widgets.ts'
import type { ConfigChange } from './useHomeLayout.ts'

/** What every widget gets. */
export interface WidgetProps {
  widget: HomeWidget
  onConfigChange: (change: ConfigChange) => unknown
}
