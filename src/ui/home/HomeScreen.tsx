import { ScreenHeader } from '../foundation/ScreenHeader.tsx'

export function HomeScreen() {
  return (
    <div className="h-full bg-chrome">
      <ScreenHeader title="Home" className="border-0" />
    </div>
  )
}
