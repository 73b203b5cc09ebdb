/**
 * The browser's own questions for a web page, for a password or a passkey, cover the whole window.
 * A page may ask when the person has just done something in it, but not for ever.
 */

import type { Session } from './protocol.ts'

/** So often a page may ask for a password since the last press: it may be the first thing it does. */
const MAX_PASSWORD_QUESTIONS = 3
/** For so long after a press, it may ask for a passkey. */
const PASSKEYS_ALLOWED_MS = 5000

/** Gives what to call at each press in the page. */
export function limitQuestions(session: Session): () => void {
  let asked = 0
  session.on('Fetch.authRequired', ({ requestId, authChallenge: { source } }) => {
    // No page can make up what a proxy asks.
    const isAllowed = source === 'Proxy' || ++asked <= MAX_PASSWORD_QUESTIONS
    const response = isAllowed ? 'Default' : 'CancelAuth'
    tell(session.send('Fetch.continueWithAuth', { requestId, authChallengeResponse: { response } }))
  })
  // To hear of the questions, one has to let each page pass.
  session.on('Fetch.requestPaused', ({ requestId }) => {
    tell(session.send('Fetch.continueRequest', { requestId }))
  })
  const patterns = [{ resourceType: 'Document' } as const]
  tell(session.send('Fetch.enable', { handleAuthRequests: true, patterns }))

  // With passkeys of its own, of which there are none, the browser asks nobody.
  const refusePasskeys = () => tell(session.send('WebAuthn.enable', {}))
  refusePasskeys()
  let refusing: NodeJS.Timeout | undefined
  return () => {
    asked = 0
    if (!refusing) tell(session.send('WebAuthn.disable'))
    clearTimeout(refusing)
    refusing = setTimeout(() => {
      refusing = undefined
      refusePasskeys()
    }, PASSKEYS_ALLOWED_MS).unref()
  }
}

function tell(sent: Promise<unknown>) {
  sent.catch(() => {}) // the page is gone
}
