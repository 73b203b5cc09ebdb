import type { PaneProps } from '../paneProps.ts'
import { ConnectedAppsTab } from './connectedApps/ConnectedAppsTab.tsx'
import { InstructionsTab } from './instructions/InstructionsTab.tsx'
import { LocalModelCard } from './localModel/LocalModelCard.tsx'
import { AiAssistCard } from './providers/AiAssistCard.tsx'

export function AiPane({ tab }: PaneProps) {
  switch (tab) {
    case 'instructions':
      return <InstructionsTab />
    case 'connected-apps':
      return <ConnectedAppsTab />
  }
  return (
    <>
      <LocalModelCard />
      <AiAssistCard />
    </>
  )
}
