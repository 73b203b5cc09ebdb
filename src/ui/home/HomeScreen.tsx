import { ScreenHeader } from '../foundation/controls/ScreenHeader.tsx'
import { useNavigation } from '../foundation/state/useNavigation.tsx'
import { GlobalSearch } from './search/GlobalSearch.tsx'

export function HomeScreen() {
  const { openSearchTarget } = useNavigation()
  return (
    <div className="h-full bg-chrome">
      <ScreenHeader
        title="Home"
        middle={<GlobalSearch onOpenTarget={openSearchTarget} />}
        className="border-0"
      />
    </div>
  )
}
