/** A client of the browser's DevTools protocol over a pipe: JSON messages, each ended by a zero byte. */

import type { Readable, Writable } from 'node:stream'
import type { Protocol } from 'devtools-protocol'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events
export type TargetInfo = Protocol.Target.TargetInfo
type EventListener<E extends keyof Events> = (event: Events[E][0]) => void

const LOOK_AGAIN_MS = 100
const LOOKING_LIMIT_MS = 60_000

export class Connection {
  /** Speaks to the browser as a whole; `attach` gives a session that speaks to one page. */
  readonly browser = new Session(this, '')
  readonly ended: Promise<void>
  readonly #output: Writable
  readonly #waiting = new Map<number, Waiting>()
  readonly #sessions = new Map<string, Session>([['', this.browser]])
  #open = true
  #lastId = 0

  constructor(output: Writable, input: Readable) {
    this.#output = output
    this.ended = new Promise((resolve) => {
      const end = () => {
        this.#open = false
        for (const { reject } of this.#waiting.values()) reject(new BrowserEndedError())
        this.#waiting.clear()
        resolve()
      }
      input.on('close', end)
    })
    // Both ends reset when the browser ends; the input's close then tells everybody who waits.
    output.on('error', () => {})
    input.on('error', () => {})
    readMessages(input, (message) => this.#receive(JSON.parse(message)))
  }

  get isOpen(): boolean {
    return this.#open
  }

  async attach(targetId: string): Promise<Session> {
    const { sessionId } = await this.browser.send('Target.attachToTarget', {
      targetId,
      flatten: true,
    })
    return this.session(sessionId)
  }

  /** The first page, open already or to come, that passes the test. */
  findTarget(test: (target: TargetInfo) => boolean): Promise<TargetInfo> {
    const { browser } = this
    return new Promise((resolve, reject) => {
      const stop = () => {
        for (const end of ends) end()
      }
      const check = ({ targetInfo }: { targetInfo: TargetInfo }) => {
        if (!test(targetInfo)) return
        stop()
        resolve(targetInfo)
      }
      const giveUp = (error: Error) => {
        stop()
        reject(error)
      }
      const deadline = performance.now() + LOOKING_LIMIT_MS
      const lookAround = () => {
        if (performance.now() > deadline)
          giveUp(new ProtocolError('The browser shows no such page'))
        browser.send('Target.getTargets').then(({ targetInfos }) => {
          for (const targetInfo of targetInfos) check({ targetInfo })
        }, giveUp)
      }
      // Now and then, the browser tells of a new page before it knows the page's address, and not again.
      const looking = setInterval(lookAround, LOOK_AGAIN_MS)
      const ends = [
        browser.on('Target.targetCreated', check),
        browser.on('Target.targetInfoChanged', check),
        () => clearInterval(looking),
      ]
      lookAround()
    })
  }

  session(sessionId: string): Session {
    const session = this.#sessions.get(sessionId) ?? new Session(this, sessionId)
    this.#sessions.set(sessionId, session)
    return session
  }

  send<Result>(sessionId: string, method: string, params: unknown): Promise<Result> {
    if (!this.#open) return Promise.reject(new BrowserEndedError())
    const id = ++this.#lastId
    const message = JSON.stringify({ id, method, params, sessionId: sessionId || undefined })
    this.#output.write(`${message}\0`)
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { method, resolve: resolve as Waiting['resolve'], reject })
    })
  }

  #receive(message: Message) {
    if (message.id === undefined) {
      this.#sessions.get(message.sessionId ?? '')?.receive(message.method, message.params)
      if (message.method === 'Target.detachedFromTarget') {
        this.#sessions.delete((message.params as { sessionId: string }).sessionId)
      }
      return
    }
    const call = this.#waiting.get(message.id)
    this.#waiting.delete(message.id)
    if (message.error) {
      call?.reject(new ProtocolError(`${call.method}: ${message.error.message}`))
    } else call?.resolve(message.result)
  }
}

/** The conversation with one page, or with the browser itself. */
export class Session {
  readonly #connection: Connection
  readonly #id: string
  readonly #listeners = new Map<string, Set<(event: never) => void>>()

  constructor(connection: Connection, id: string) {
    this.#connection = connection
    this.#id = id
  }

  send<M extends keyof Commands>(
    method: M,
    ...params: Commands[M]['paramsType']
  ): Promise<Commands[M]['returnType']> {
    return this.#connection.send(this.#id, method, params[0])
  }

  /** Calls the listener at every such event; the answer stops it. */
  on<E extends keyof Events>(event: E, listener: EventListener<E>): () => void {
    const listeners = this.#listeners.get(event) ?? new Set()
    this.#listeners.set(event, listeners.add(listener))
    return () => listeners.delete(listener)
  }

  /** The first such event from now on that passes the test. */
  next<E extends keyof Events>(event: E, test: (event: Events[E][0]) => boolean) {
    return new Promise<Events[E][0]>((resolve, reject) => {
      const stop = this.on(event, (value) => {
        if (!test(value)) return
        stop()
        resolve(value)
      })
      void this.#connection.ended.then(() => reject(new BrowserEndedError()))
    })
  }

  receive(event: string, params: unknown) {
    for (const listener of [...(this.#listeners.get(event) ?? [])]) listener(params as never)
  }
}

class ProtocolError extends Error {}

export class BrowserEndedError extends Error {
  constructor() {
    super('The browser has ended')
  }
}

interface Waiting {
  method: string
  resolve(result: unknown): void
  reject(error: Error): void
}

type Message =
  | { id: number; result?: unknown; error?: { message: string } }
  | { id?: undefined; method: string; params: unknown; sessionId?: string }

function readMessages(input: Readable, receive: (message: string) => void) {
  // Big messages come in thousands of pieces: they are joined once, at their end.
  let pieces: Buffer[] = []
  input.on('data', (data: Buffer) => {
    let start = 0
    for (let end = data.indexOf(0); end !== -1; end = data.indexOf(0, start)) {
      pieces.push(data.subarray(start, end))
      const message = Buffer.concat(pieces).toString()
      pieces = []
      start = end + 1
      receive(message)
    }
    if (start < data.length) pieces.push(data.subarray(start))
  })
}
