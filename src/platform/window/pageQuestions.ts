/**
 * What the browser asks the person for a web page, a password or a passkey, covers the whole
 * window. So a page gets some such questions, but not one after the other for ever.
 */

import type { Connection, Session } from './protocol.ts'

/** For so long after a press in the page, it may ask for a passkey. */
const PASSKEYS_ALLOWED_MS = 5000

/** Gives what to call at each press in the page. */
export function limitQuestions(connection: Connection, session: Session): () => void {
  limitPasswordQuestions(connection, session, limitPerMinute())
  // With passkeys of its own, of which there are none, the browser asks nobody.
  const refusePasskeys = () => tell(session.send('WebAuthn.enable', {}))
  refusePasskeys()
  let refusing: NodeJS.Timeout | undefined
  return () => {
    if (!refusing) tell(session.send('WebAuthn.disable'))
    clearTimeout(refusing)
    refusing = setTimeout(() => {
      refusing = undefined
      refusePasskeys()
    }, PASSKEYS_ALLOWED_MS).unref()
  }
}

const UNAUTHORIZED = 401
/** A cancelled question costs two: the browser then loads what the site has to say about it. */
const MAX_UNAUTHORIZED_A_MINUTE = 6

function limitPerMinute(): () => boolean {
  let minute = { start: 0, count: 0 }
  return () => {
    const now = performance.now()
    if (now - minute.start > 60_000) minute = { start: now, count: 0 }
    minute.count += 1
    return minute.count > MAX_UNAUTHORIZED_A_MINUTE
  }
}

/** The browser asks for a password whenever a site answers that it needs one. */
function limitPasswordQuestions(
  connection: Connection,
  session: Session,
  isTooMany: () => boolean,
) {
  // Frames of other sites, to which `watchInput` attaches.
  session.on('Target.attachedToTarget', ({ sessionId }) =>
    limitPasswordQuestions(connection, connection.session(sessionId), isTooMany),
  )
  session.on('Fetch.requestPaused', ({ requestId, responseStatusCode }) => {
    const isRefused = responseStatusCode === UNAUTHORIZED && isTooMany()
    tell(
      isRefused
        ? session.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' })
        : session.send('Fetch.continueRequest', { requestId }),
    )
  })
  const patterns = [{ resourceType: 'Document', requestStage: 'Response' } as const]
  tell(session.send('Fetch.enable', { patterns }))
}

function tell(sent: Promise<unknown>) {
  sent.catch(() => {}) // the page is gone
}
