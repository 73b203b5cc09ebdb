import { ScreenHeader } from '../foundation/controls/ScreenHeader.tsx'
import { useNavigation } from '../foundation/state/useNavigation.tsx'
import { AddWidgetMenu } from './AddWidgetMenu.tsx'
import { HomeGrid } from './HomeGrid.tsx'
import { GlobalSearch } from './search/GlobalSearch.tsx'
import { useHomeLayout } from './useHomeLayout.ts'

/** The library at a glance: its search, over a grid of widgets that the person arranges. */
export function HomeScreen() {
  const { openSearchTarget } = useNavigation()
  const layout = useHomeLayout()
  return (
    <div className="flex h-full flex-col bg-chrome">
      <ScreenHeader
        title="Home"
        middle={<GlobalSearch onOpenTarget={openSearchTarget} />}
        className="border-0"
      >
        <AddWidgetMenu layout={layout} />
      </ScreenHeader>
      <HomeGrid layout={layout} />
    </div>
  )
}
