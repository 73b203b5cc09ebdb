import { type FocusEvent, type ReactNode, use, useLayoutEffect, useRef, useState } from 'react'
import { cn } from '../foundation/controls/cn.ts'
import { LayersWait } from '../foundation/controls/layers.ts'
import type { ScreenId } from '../foundation/state/screens.ts'
import { KeptHere } from '../foundation/state/useKept.ts'
import { useRequired } from '../foundation/state/useRequired.ts'
import { CurrentPlace, ThisScreen } from '../foundation/state/useScreen.ts'
import { ScreenBoundary } from './ScreenBoundary.tsx'

interface ScreenLayerProps {
  id: ScreenId
  isCurrent: boolean
  isInSight: boolean
  children: ReactNode
}

/** The place of one screen. While another one is current, it takes neither keys nor focus. */
export function ScreenLayer({ id, isCurrent, isInSight, children }: ScreenLayerProps) {
  const isLocked = use(LayersWait)
  const { layer, noteFocus } = useFocusWhenOpened(isCurrent)
  const kept = useKeptHere(isCurrent)
  return (
    <div
      ref={layer}
      tabIndex={-1}
      inert={!isCurrent}
      onFocusCapture={noteFocus}
      className={cn(
        'flex min-h-0 flex-1 flex-col outline-none',
        !isInSight && 'invisible absolute inset-0',
      )}
    >
      <ThisScreen value={id}>
        <LayersWait value={isLocked || !isCurrent}>
          <KeptHere value={kept}>
            <ScreenBoundary>{children}</ScreenBoundary>
          </KeptHere>
        </LayersWait>
      </ThisScreen>
    </div>
  )
}

/** The last screen stays in sight for a moment, and must not take over what the next one keeps. */
function useKeptHere(isCurrent: boolean) {
  const { kept } = useRequired(CurrentPlace, 'ScreenLayer', 'NavigationProvider')
  const [own, setOwn] = useState(kept)
  if (isCurrent && kept !== own) setOwn(kept)
  return own
}

/**
 * An opened screen takes the focus when the control that had it has gone with the last one: the
 * keyboard would start over at the top. One that has stayed mounted gives it back to its control.
 */
function useFocusWhenOpened(isCurrent: boolean) {
  const layer = useRef<HTMLDivElement>(null)
  const lastFocused = useRef<HTMLElement>(null)
  useLayoutEffect(() => {
    const focused = document.activeElement
    // What has become inert still has the focus until the next drawing.
    if (!isCurrent || (focused !== document.body && !focused?.closest('[inert]'))) return
    const place = lastFocused.current?.isConnected ? lastFocused.current : layer.current
    place?.focus({ preventScroll: true })
  }, [isCurrent])
  return {
    layer,
    noteFocus({ target }: FocusEvent<HTMLElement>) {
      lastFocused.current = target
    },
  }
}
