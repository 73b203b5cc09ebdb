import { ScreenHeader } from '../foundation/ScreenHeader.tsx'
import { useNavigation } from '../foundation/useNavigation.tsx'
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
