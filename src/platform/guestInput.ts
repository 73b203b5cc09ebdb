/** What the person does in a web page: without it, the page may open no window. */

import { PAGE_INPUT_CHANNEL, SEND_FUNCTION } from '../bridge/channels.ts'
import { guestScript } from '../bridge/guestScript.ts'
import type { PageMessage } from '../bridge/line.ts'
import { connectScript } from './bridgeHost.ts'
import type { Connection, Session } from './protocol.ts'

/** The world of our script in web pages, which their own scripts can't see. */
export const GUEST_WORLD = 'brindlewick'

/** Calls back at each click, key press or turn of the wheel, also in frames of other sites. */
export function watchInput(
  connection: Connection,
  session: Session,
  onInput: (isPress: boolean) => void,
) {
  session.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name !== SEND_FUNCTION) return
    const { channel, args }: PageMessage = JSON.parse(payload)
    if (channel === PAGE_INPUT_CHANNEL) onInput(args[0] === true)
  })
  // The browser draws frames of other sites in processes of their own, which it shows by themselves.
  session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    const frame = connection.session(sessionId)
    watchInput(connection, frame, onInput)
    const { ready } = connectScript({
      session: frame,
      frameId: targetInfo.targetId,
      script: guestScript(),
      world: GUEST_WORLD,
      async answer() {},
    })
    ready.catch(() => {}) // gone already
  })
  const filter = [{ type: 'iframe' }, { exclude: true }]
  session
    .send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: false,
      flatten: true,
      filter,
    })
    .catch(() => {}) // gone already
}
