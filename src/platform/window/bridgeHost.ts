/** The back end's end of the bridge: answers what scripts of ours in a page ask, and pushes events to them. */

import { RECEIVE_FUNCTION, SEND_FUNCTION } from '../../bridge/channels.ts'
import type { BackEndMessage, PageMessage } from '../../bridge/line.ts'
import { AppError } from '../../shared/errors.ts'
import type { Session } from './protocol.ts'

/** Takes what the page sent, unchecked, and answers it; a failure's message reaches the page. */
type BridgeHandler = (...args: unknown[]) => unknown

/** The handlers of the window's page, by channel. They may be added before there is a window. */
export class BridgeHost {
  readonly #handlers = new Map<string, BridgeHandler>()

  handle(channel: string, handler: BridgeHandler) {
    this.#handlers.set(channel, handler)
  }

  async answer(channel: string, args: unknown[]): Promise<unknown> {
    const handler = this.#handlers.get(channel)
    if (!handler) throw new Error(`Nothing answers "${channel}".`)
    return handler(...args)
  }
}

export type Push = (channel: string, value?: unknown) => void

/** Where a script of ours runs: a page, or a frame in one. */
export interface ScriptContext {
  session: Session
  contextId: number
}

interface ScriptPlace {
  session: Session
  /** The page's main frame: the same script runs in frames inside the page, and is never heard there. */
  frameId: string
  /** Only a page of this origin is heard and told of events; without one, every page. */
  origin?: string
  script: string
  /** The name of a world that the page's own scripts can't see; without one, the page's own. */
  world?: string
  answer(channel: string, args: unknown[]): Promise<unknown>
}

interface ConnectedScript {
  push: Push
  /** When it is certain to run in the next page that the session shows. */
  ready: Promise<unknown>
}

/** Runs a script in every page that the session shows from now on, and speaks with it. */
export function connectScript(place: ScriptPlace): ConnectedScript {
  const { session, frameId, script, world, answer } = place
  let context: number | null = null
  session.on('Runtime.executionContextCreated', ({ context: { id, name, origin, auxData } }) => {
    const isOurWorld = world ? name === world : auxData?.isDefault
    if (!isOurWorld || auxData?.frameId !== frameId) return
    // An address that is dropped onto an ordinary window leads it away, past the page's guards.
    const isOurPage = place.origin === undefined || place.origin === origin
    context = isOurPage ? id : null
  })

  session.on('Runtime.bindingCalled', async ({ name, payload, executionContextId }) => {
    if (name !== SEND_FUNCTION || executionContextId !== context) return
    const { id, channel, args }: PageMessage = JSON.parse(payload)
    try {
      const value = await answer(channel, args)
      if (id !== undefined) sendTo({ session, contextId: executionContextId }, { id, value })
    } catch (error) {
      if (id === undefined) return console.error(`[bridge] ${channel} failed:`, error)
      const failure = error instanceof Error ? error.message : String(error)
      const answer = { id, failure, isForPerson: error instanceof AppError }
      sendTo({ session, contextId: executionContextId }, answer)
    }
  })

  return {
    push(channel, value) {
      if (context !== null) sendTo({ session, contextId: context }, { channel, value })
    },
    ready: Promise.all([
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: SEND_FUNCTION, executionContextName: world }),
      session.send('Page.enable'),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: script,
        worldName: world,
        // The orders for a popup arrive when its first page is there already.
        runImmediately: world !== undefined,
      }),
    ]),
  }
}

/** Speaks to our script in one page, or in one frame of a page. */
export function sendTo({ session, contextId }: ScriptContext, message: BackEndMessage) {
  const text = JSON.stringify(JSON.stringify(message))
  // The page may be gone by now, and nobody waits for the answer any more.
  session
    .send('Runtime.evaluate', { expression: `${RECEIVE_FUNCTION}(${text})`, contextId })
    .catch(() => {})
}
