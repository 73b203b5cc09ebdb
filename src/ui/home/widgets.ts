/*
 * Maps each widget type to the component that fills its card, and holds back those that the
 * feature switches hide. The table is typed as a full record, so a new widget type doesn't compile
 * until it has a component here.
 */
import type { ComponentType } from 'react'
import { isWidgetTypeVisible, type WidgetType } from '../../shared/home/widgets.ts'
import type { FeatureSwitches } from '../../shared/settings/features.ts'
import { AiActivityWidget } from './activity/AiActivityWidget.tsx'
import { SankeyWidget } from './flow/SankeyWidget.tsx'
import { GraphWidget } from './graph/GraphWidget.tsx'
import { FavoritesWidget, RecentWidget } from './lists/ListWidgets.tsx'
import { BlockUsageWidget, VersionHistoryWidget } from './lists/RankingWidgets.tsx'
import { QuickLaunchWidget } from './quickLaunch/QuickLaunchWidget.tsx'
import { StatsWidget } from './stats/StatsWidget.tsx'
import type { WidgetProps } from './widgetProps.ts'

/** What each type shows in its card. */
const WIDGETS: Readonly<Record<WidgetType, ComponentType<WidgetProps>>> = {
  favorites: FavoritesWidget,
  recent: RecentWidget,
  quickLaunch: QuickLaunchWidget,
  stats: StatsWidget,
  blockUsage: BlockUsageWidget,
  versionHistory: VersionHistoryWidget,
  sankey: SankeyWidget,
  graph: GraphWidget,
  aiActivity: AiActivityWidget,
}

/** Null while its feature is switched off. */
export function widgetOf(
  type: WidgetType,
  features: FeatureSwitches,
): ComponentType<WidgetProps> | null {
  // The switches are asked on each call, so turning a feature on or off takes effect with the next
  // render. Callers have to handle the null.
  return isWidgetTypeVisible(type, features) ? WIDGETS[type] : null
}
