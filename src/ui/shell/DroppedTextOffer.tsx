/*
 * Shows a bar for texts from forms that were closed without saving, and lets each be brought back
 * or dismissed. The list lives in a store outside React; this component subscribes to it and
 * changes it only through the store's functions, so a dismissal comes back as a new list to draw.
 * Bringing a text back goes through the navigation guard first, as it may leave the current
 * screen. Effects also tell the store about screen changes and drop certain texts when the
 * settings don't allow keeping them.
 */
import { ChevronDown, X } from 'lucide-react'
import { useEffect, useSyncExternalStore } from 'react'
import { Button } from '../foundation/controls/Button.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../foundation/controls/DropdownMenu.tsx'
import { IconButton } from '../foundation/controls/IconButton.tsx'
import {
  bringTextBack,
  droppedTexts,
  forgetDroppedTexts,
  leaveDroppedTexts,
  onDroppedText,
} from '../foundation/state/droppedText.ts'
import type { ScreenTarget } from '../foundation/state/screens.ts'
import { keepTexts } from '../foundation/state/typedTexts.ts'
import type { DroppedText } from '../foundation/state/unsavedForms.ts'
import { useLibraryLoad } from '../foundation/state/useAppData.tsx'
import { useNavigation } from '../foundation/state/useNavigation.tsx'
import { useSettings } from '../foundation/state/useSettings.tsx'

/** Brings back what was typed in a form that was closed without saving. */
export function DroppedTextOffer() {
  const dropped = useSyncExternalStore(onDroppedText, droppedTexts)
  // Before, there is nothing yet that a text could come back to.
  const { loading } = useLibraryLoad()
  const { screen, guardCurrentScreen, goToScreen } = useNavigation()
  // Runs on mount and again after each change of screen, with the screen that is now shown.
  useEffect(() => leaveDroppedTexts(screen), [screen])
  // The function is itself the effect, so it starts once on mount.
  useEffect(keepTexts, [])
  const { rememberRuntimeValues } = useSettings().settings
  // Depends on the list as well as the setting, so a text that is dropped later, while the setting
  // is off, is forgotten too.
  useEffect(() => {
    if (rememberRuntimeValues) return
    // Both flags must be set; a text with only one of them stays on offer.
    const kept = dropped.filter(({ isForOneCopy, isKept }) => isForOneCopy && isKept)
    // Forgetting can change the list and so run this effect again; the check ends that round once
    // nothing is left to forget.
    if (kept.length > 0) forgetDroppedTexts(kept)
  }, [dropped, rememberRuntimeValues])

  function open({ screen, request }: ScreenTarget, begin: () => void) {
    // Both steps wait in one callback, so the form is never begun without the move to its screen.
    guardCurrentScreen(() => {
      begin()
      // A copy makes each request a new object, so opening the same target twice still counts as a
      // change. Without a request, undefined is passed on.
      goToScreen(screen, request && { ...request })
    })
  }
  const bringBack = (text: DroppedText) => bringTextBack(text, open)
  // The last in the list comes first: of [a, b, c], the bar names c, and the menu "2 more" holds b
  // and a. toReversed makes a copy, as the store's own array must not be turned round in place.
  const [first, ...others] = dropped.toReversed()
  // The status element stays mounted while empty, so that screen readers notice when the bar
  // appears in it.
  return (
    <div role="status">
      {first && !loading && (
        <div className="flex items-center gap-2 border-b bg-tint px-5 py-1.5">
          <p className="min-w-0 flex-1 wrap-anywhere">{first.what} was closed without saving.</p>
          {others.length > 0 && (
            <DropdownMenu>
              <DropdownMenuTrigger asChild>
                <Button variant="ghost" size="sm">
                  {others.length} more
                  <ChevronDown aria-hidden />
                </Button>
              </DropdownMenuTrigger>
              <DropdownMenuContent align="end" className="max-w-80">
                {others.map((text, index) => (
                  // biome-ignore lint/suspicious/noArrayIndexKey: one form may have left two
                  <DropdownMenuItem key={index} onSelect={() => bringBack(text)}>
                    {text.what}
                  </DropdownMenuItem>
                ))}
                <DropdownMenuSeparator />
                <DropdownMenuItem onSelect={() => forgetDroppedTexts(dropped)}>
                  Dismiss all
                </DropdownMenuItem>
              </DropdownMenuContent>
            </DropdownMenu>
          )}
          <Button variant="outline" size="sm" onClick={() => bringBack(first)}>
            Bring it back
          </Button>
          <IconButton label="Dismiss" size="icon-row" onClick={() => forgetDroppedTexts([first])}>
            <X aria-hidden />
          </IconButton>
        </div>
      )}
    </div>
  )
}
