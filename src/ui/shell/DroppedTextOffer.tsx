import { X } from 'lucide-react'
import { useEffect, useSyncExternalStore } from 'react'
import { Button } from '../foundation/controls/Button.tsx'
import { IconButton } from '../foundation/controls/IconButton.tsx'
import {
  bringTextBack,
  droppedText,
  forgetDroppedText,
  leaveDroppedTexts,
  onDroppedText,
} from '../foundation/state/droppedText.ts'
import type { ScreenTarget } from '../foundation/state/screens.ts'
import { keepTexts } from '../foundation/state/typedTexts.ts'
import { useNavigation } from '../foundation/state/useNavigation.tsx'

/** Brings back what was typed in a form that was closed without saving. */
export function DroppedTextOffer() {
  const dropped = useSyncExternalStore(onDroppedText, droppedText)
  const { screen, guardCurrentScreen, goToScreen } = useNavigation()
  useEffect(() => leaveDroppedTexts(screen), [screen])
  useEffect(keepTexts, [])

  function open({ screen, request }: ScreenTarget, begin: () => void) {
    guardCurrentScreen(() => {
      begin()
      goToScreen(screen, request && { ...request })
    })
  }
  return (
    <div role="status">
      {dropped && (
        <div className="flex items-center gap-2 border-b bg-tint px-5 py-1.5">
          <p className="min-w-0 flex-1 wrap-anywhere">{dropped.what} was closed without saving.</p>
          <Button variant="outline" size="sm" onClick={() => bringTextBack(dropped, open)}>
            Bring it back
          </Button>
          <IconButton label="Dismiss" size="icon-row" onClick={() => forgetDroppedText(dropped)}>
            <X aria-hidden />
          </IconButton>
        </div>
      )}
    </div>
  )
}
