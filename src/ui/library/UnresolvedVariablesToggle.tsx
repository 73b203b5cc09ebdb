import { TriangleAlert } from 'lucide-react'
import { useEffect, useEffectEvent } from 'react'
import { EMPTY_UNRESOLVED } from '../foundation/api/listSync.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { Hint } from '../foundation/controls/Tooltip.tsx'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useAppFilters } from '../foundation/state/useAppFilters.tsx'
import { useFeature } from '../foundation/state/useSettings.tsx'
import { type UnresolvedScope, useUnresolvedCount } from './useUnresolvedCount.ts'

/** Limits the lists to what uses a variable that nothing defines. */
export function UnresolvedVariablesToggle({ scope }: { scope: UnresolvedScope }) {
  const { unresolvedOnly, toggleUnresolvedOnly } = useAppFilters()
  const count = useUnresolvedCount(scope)
  useEndOfFilter()
  if (!useFeature('variables')) return null

  return (
    <Hint text="Show only the blocks and prompts that use a variable that doesn’t exist yet">
      <Button
        variant="ghost"
        size="sm"
        aria-pressed={unresolvedOnly}
        onClick={toggleUnresolvedOnly}
        className="group aria-pressed:bg-press aria-pressed:text-text"
      >
        <TriangleAlert aria-hidden className="group-aria-pressed:text-danger" />
        {/* Where the toolbar would need another line, icon and count have to do. */}
        <span>
          <span className="@max-[780px]:sr-only">Unresolved variables{count > 0 && ' · '}</span>
          {count > 0 && count}
        </span>
      </Button>
    </Hint>
  )
}

/**
 * Once the last of them is mended, the lists show everything again. Whoever asks when there is none sees that,
 * until they open another screen.
 */
function useEndOfFilter() {
  const isKnown = useAppData().unresolved !== EMPTY_UNRESOLVED
  const isDone = useUnresolvedCount() === 0 && isKnown
  const { unresolvedOnly, changeFilters } = useAppFilters()
  const end = useEffectEvent(() => unresolvedOnly && changeFilters({ unresolvedOnly: false }))
  useEffect(() => {
    if (isDone) end()
  }, [isDone])
}
