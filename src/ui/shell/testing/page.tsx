// The application with a restless screen in the place of the archive: it stays mounted, draws
// itself again and again, holds unsaved text and answers every shortcut.

import '../../foundation/trustedTypes.ts'
import '../../foundation/theme.css'
import { useEffect, useReducer, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { Button } from '../../foundation/controls/Button.tsx'
import { Dialog, DialogContent, DialogTitle } from '../../foundation/controls/Dialog.tsx'
import { ScreenHeader } from '../../foundation/controls/ScreenHeader.tsx'
import { Textarea } from '../../foundation/controls/Textarea.tsx'
import { useScreenHandle, useScreenRequest } from '../../foundation/state/useScreen.ts'
import { useLeaveGuard } from '../../foundation/useLeaveGuard.ts'
import { Application } from '../Application.tsx'
import { SCREENS } from '../screenList.ts'

function RestlessScreen() {
  const [drawings, drawAgain] = useReducer((count: number) => count + 1, 0)
  useEffect(() => {
    const timer = setInterval(drawAgain, 200)
    return () => clearInterval(timer)
  }, [])

  const [answered, setAnswered] = useState('')
  useScreenHandle({
    createNew: () => setAnswered('createNew'),
    save: () => setAnswered('save'),
    cancelEdit: () => setAnswered('cancelEdit'),
    deleteCurrent: () => setAnswered('deleteCurrent'),
    copyCurrent: () => setAnswered('copyCurrent'),
  })

  const [message, setMessage] = useState('')
  const { noteFocus } = useLeaveGuard(message !== '', {
    title: 'Discard your message?',
    text: 'It has not been sent.',
    discardLabel: 'Discard Message',
  })
  const request = useScreenRequest('archive')
  const [isAsking, setIsAsking] = useState(false)
  /** When the test says so. */
  const askLater = () =>
    window.addEventListener('test:ask', () => setIsAsking(true), { once: true })

  return (
    <div onFocusCapture={noteFocus}>
      <ScreenHeader title="Archive" line={`Opened for ${JSON.stringify(request)}`} />
      <Textarea
        aria-label="Message"
        value={message}
        onChange={(event) => setMessage(event.target.value)}
      />
      <Button onClick={askLater}>Ask later</Button>
      <output aria-label="Drawings">{drawings}</output>
      <output aria-label="Answered">{answered}</output>
      <Dialog open={isAsking} onOpenChange={setIsAsking}>
        <DialogContent aria-describedby={undefined}>
          <DialogTitle>May I?</DialogTitle>
        </DialogContent>
      </Dialog>
    </div>
  )
}

const screens = SCREENS.map((screen) =>
  screen.id === 'archive'
    ? { ...screen, staysMounted: true as const, load: async () => RestlessScreen }
    : screen,
)
createRoot(document.getElementById('root')!).render(<Application screens={screens} />)
