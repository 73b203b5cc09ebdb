import { useState } from 'react'
import { Button } from '../foundation/controls/Button.tsx'
import { UpdateActionButton } from './UpdateActionButton.tsx'
import { useUpdateState } from './useUpdateState.ts'

const TEXTS = { ready: 'is ready to install.', available: 'is available.' }

/** Tells of a new version above every screen; "Later" holds until there is other news. */
export function UpdateBanner({ guard }: { guard: (proceed: () => void) => void }) {
  const updates = useUpdateState()
  const [dismissed, setDismissed] = useState('')
  const { state } = updates
  if (state.status !== 'ready' && state.status !== 'available') return null
  const problem = state.status === 'ready' && state.problem
  const news = `${state.status} ${state.version}`
  if (news === dismissed) return null

  return (
    <div role="status" className="flex shrink-0 items-center gap-2 border-b bg-tint px-5 py-2">
      <p className="mr-auto">{problem || `Brindlewick ${state.version} ${TEXTS[state.status]}`}</p>
      <Button variant="ghost" size="sm" onClick={() => setDismissed(news)}>
        Later
      </Button>
      <UpdateActionButton {...updates} guard={guard} />
    </div>
  )
}
