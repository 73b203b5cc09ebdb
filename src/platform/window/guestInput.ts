/** What the person does in a web page, and in the frames that it holds. */

import { CONTEXT_MENU_CHANNEL, PAGE_INPUT_CHANNEL, SEND_FUNCTION } from '../../bridge/channels.ts'
import type { ClickedPlace } from '../../bridge/contextMenu.ts'
import { guestScript } from '../../bridge/guestScript.ts'
import type { PageMessage } from '../../bridge/line.ts'
import { connectScript, type ScriptContext } from './bridgeHost.ts'
import type { Connection, Session } from './protocol.ts'

/** The world of our script in web pages, which their own scripts can't see. */
export const GUEST_WORLD = 'brindlewick'

interface InputListener {
  /** A click, a key press or a turn of the wheel. Without a press, the page may open no window. */
  onInput(isPress: boolean, frame: ScriptContext): void
  /** A right click at a place of the page, perhaps in a frame that it holds. */
  onRightClick(place: ClickedPlace, frame: ScriptContext): void
}

interface Corner {
  x: number
  y: number
}

/** The page is the session's main frame; it may itself stand in another page. */
export function watchInput(
  connection: Connection,
  session: Session,
  pageId: string,
  listener: InputListener,
  findCorner = async (): Promise<Corner> => ({ x: 0, y: 0 }),
) {
  /** The frames in which our script runs, by the context that it has there. */
  const frames = new Map<number, string>()
  session.on('Runtime.executionContextCreated', ({ context: { id, name, auxData } }) => {
    if (name === GUEST_WORLD) frames.set(id, auxData?.frameId)
  })
  session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
    frames.delete(executionContextId)
  })
  session.on('Runtime.executionContextsCleared', () => frames.clear())

  async function cornerOf(frameId: string | undefined): Promise<Corner> {
    const page = await findCorner()
    if (!frameId || frameId === pageId) return page
    const { backendNodeId } = await session.send('DOM.getFrameOwner', { frameId })
    const { model } = await session.send('DOM.getBoxModel', { backendNodeId })
    const [x = 0, y = 0] = model.content
    return { x: page.x + x, y: page.y + y }
  }

  session.on('Runtime.bindingCalled', async ({ name, payload, executionContextId }) => {
    if (name !== SEND_FUNCTION) return
    const { channel, args }: PageMessage = JSON.parse(payload)
    const frame = { session, contextId: executionContextId }
    if (channel === PAGE_INPUT_CHANNEL) listener.onInput(args[0] === true, frame)
    if (channel !== CONTEXT_MENU_CHANNEL) return
    const place = args[0] as ClickedPlace
    // A frame that is gone by now needs no menu.
    const corner = await cornerOf(frames.get(executionContextId)).catch(() => null)
    if (!corner) return
    const placeInPage = { ...place, x: corner.x + place.x, y: corner.y + place.y }
    listener.onRightClick(placeInPage, frame)
  })
  // The browser draws frames of other sites in processes of their own, which it shows by themselves.
  session.on('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId } }) => {
    const frame = connection.session(sessionId)
    watchInput(connection, frame, targetId, listener, () => cornerOf(targetId))
    const { ready } = connectScript({
      session: frame,
      frameId: targetId,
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
