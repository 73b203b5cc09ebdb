/*
 * Decides where a guide opens and holds the place reached in it. A request from within a dialog
 * opens the guide in a second dialog at the right, while others set the location of the Help
 * screen and go there. Both requests made through the context and clicks on guide links caught at
 * the document end in `openHelp`, which makes that choice. The Help screen's location lives here,
 * above the screens, and the dialog has its own, so reading in one doesn't move the other.
 */
import { createContext, type ReactNode, use, useEffect, useEffectEvent, useState } from 'react'
import { Dialog, DialogContent, DialogTitle } from '../foundation/controls/Dialog.tsx'
import { parseDocsHref } from '../foundation/guides/parseDocsHref.ts'
import { HelpContext, type HelpTarget } from '../foundation/guides/useHelp.ts'
import { useNavigation } from '../foundation/state/useNavigation.tsx'
import { useLastShown } from '../foundation/useLastShown.ts'
import { type HelpLocation, helpLocation } from './location.ts'
import { HelpViewer } from './viewer/HelpViewer.tsx'

interface HelpPlace {
  location: HelpLocation
  navigate: (location: HelpLocation) => void
}
const ScreenPlace = createContext<HelpPlace | null>(null)

/** What the Help screen shows; it is there again when the person comes back. */
export function useHelpPlace(): HelpPlace {
  const place = use(ScreenPlace)
  if (!place) throw new Error('useHelpPlace must be used within HelpProvider')
  return place
}

/** Shows the guides, also for links to the online ones, wherever those stand. */
export function HelpProvider({ children }: { children: ReactNode }) {
  const { screen, guardCurrentScreen, goToScreen } = useNavigation()
  const [location, setLocation] = useState(() => helpLocation({ slug: null }))
  /** Beside a dialog, whose step it explains. */
  const [besideDialog, setBesideDialog] = useState<HelpLocation | null>(null)
  // Closing sets `besideDialog` to null at once; `shown` still has the last location, so the
  // viewer keeps its content while the dialog fades out.
  const { shown } = useLastShown(besideDialog)

  function openHelp(target: HelpTarget, origin?: Element) {
    const dialog = origin?.closest('[role="dialog"], [role="alertdialog"]')
    // The notifications panel counts as part of the page despite its role: help asked for there
    // opens on the Help screen.
    if (dialog && !dialog.matches('[data-notifications-panel]')) {
      return setBesideDialog(helpLocation(target))
    }
    const show = () => setLocation(helpLocation(target))
    if (screen === 'help') return show()
    // The location changes inside the callback, together with the screen, so nothing has moved yet
    // while the guard holds it back.
    guardCurrentScreen(() => {
      show()
      goToScreen('help')
    })
  }

  // An effect event, because the listener is attached just once but `openHelp` must see the
  // present `screen`.
  const takeOver = useEffectEvent((event: MouseEvent) => {
    if (event.defaultPrevented || event.button !== 0 || !(event.target instanceof Element)) return
    const link = event.target.closest('a[href]')
    if (!link || link.hasAttribute('data-help-external')) return
    const target = parseDocsHref(link.getAttribute('href') ?? '')
    if (!target) return
    // Comes after the check of the target, so links that lead to no guide keep what the browser
    // does with them.
    event.preventDefault()
    openHelp(target, link)
  })
  useEffect(() => {
    // After the handlers of the page.
    const listener = (event: MouseEvent) => takeOver(event)
    document.addEventListener('click', listener)
    return () => document.removeEventListener('click', listener)
  }, [])

  return (
    <HelpContext value={{ openHelp }}>
      <ScreenPlace value={{ location, navigate: setLocation }}>{children}</ScreenPlace>
      <Dialog open={besideDialog !== null} onOpenChange={() => setBesideDialog(null)}>
        <DialogContent
          place="right"
          aria-describedby={undefined}
          className="w-[clamp(416px,40%,640px)]"
        >
          <DialogTitle className="px-5 pt-4 pb-1">Help</DialogTitle>
          {shown && <HelpViewer location={besideDialog ?? shown} onNavigate={setBesideDialog} />}
        </DialogContent>
      </Dialog>
    </HelpContext>
  )
}
