/*
 * Draws the Help screen: a header with up to two buttons above the viewer of the guides. The chat
 * button depends on a feature setting and opens a new chat with a preset skill; the support button
 * appears where the window offers diagnostics, and opens a dialog for saving them. Which guide is
 * shown isn't decided here: the location comes from `HelpProvider`, and moves within the viewer go
 * back to it.
 */
import { useState } from 'react'
import { ASK_BRINDLEWICK_SKILL_ID } from '../../shared/chat/skills.ts'
import { Button } from '../foundation/controls/Button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '../foundation/controls/Dialog.tsx'
import { ScreenHeader } from '../foundation/controls/ScreenHeader.tsx'
import { Hint } from '../foundation/controls/Tooltip.tsx'
import { useNavigation } from '../foundation/state/useNavigation.tsx'
import { useFeature } from '../foundation/state/useSettings.tsx'
import { SupportDiagnostics } from '../support/SupportDiagnostics.tsx'
import { useHelpPlace } from './HelpProvider.tsx'
import { HelpViewer } from './viewer/HelpViewer.tsx'

export function HelpScreen() {
  const hasChat = useFeature('chat')
  const { goToScreen } = useNavigation()
  // Must be drawn within `HelpProvider`, or this throws. As the state is held there, a guide
  // opened from elsewhere is already set when this screen appears.
  const { location, navigate } = useHelpPlace()
  // Belongs to this screen alone, so the support dialog is closed again after the screen has been
  // taken away and drawn anew.
  const [asksSupport, setAsksSupport] = useState(false)
  return (
    <>
      <ScreenHeader title="Help">
        {hasChat && (
          <Hint text="Start a chat that answers from these guides">
            <Button
              variant="outline"
              size="sm"
              onClick={() =>
                goToScreen('chat', { create: true, skillId: ASK_BRINDLEWICK_SKILL_ID })
              }
            >
              Ask about Brindlewick
            </Button>
          </Hint>
        )}
        {window.brindleWick?.diagnostics && (
          <Button variant="outline" size="sm" onClick={() => setAsksSupport(true)}>
            Get help from support
          </Button>
        )}
      </ScreenHeader>
      <HelpViewer location={location} onNavigate={navigate} />
      <Dialog open={asksSupport} onOpenChange={setAsksSupport}>
        <DialogContent>
          <DialogHeader>
            <DialogTitle>Get help from support</DialogTitle>
            <DialogDescription>
              Save a diagnostics file, then email it to support with a few words about what
              happened.
            </DialogDescription>
          </DialogHeader>
          <SupportDiagnostics />
        </DialogContent>
      </Dialog>
    </>
  )
}
