/** The page's end of the bridge. Travels as text: see `script.ts`. */

import { RECEIVE_FUNCTION, SEND_FUNCTION } from './channels.ts'

export interface Line {
  request<Answer>(channel: string, ...args: unknown[]): Promise<Answer>
  tell(channel: string, ...args: unknown[]): void
  /** Calls the listener at every event of the channel; the answer stops exactly this listener. */
  listen(channel: string, listener: (value: unknown) => void): () => void
}

/** A message without an id wants no answer. */
export type PageMessage = { id?: number; channel: string; args: unknown[] }

export type BackEndMessage =
  | { id: number; value?: unknown }
  | ({ id: number; failure: string } & FailureKind)
  | { channel: string; value?: unknown }

/** Also marks the error that the page gets. */
export interface FailureKind {
  /** Its message is a sentence for the person. */
  isForPerson: boolean
}

export function openLine(): Line {
  const global = globalThis as unknown as Record<string, (text: string) => void>
  const send = global[SEND_FUNCTION]
  delete global[SEND_FUNCTION]
  const waiting = new Map<number, { resolve(value: never): void; reject(error: Error): void }>()
  const listeners = new Map<string, Set<(value: unknown) => void>>()
  /** The last event of each channel that nobody listened to: a page is loaded before it is ready. */
  const unheard = new Map<string, unknown>()
  let lastId = 0

  Object.defineProperty(globalThis, RECEIVE_FUNCTION, {
    value(text: string) {
      const message: BackEndMessage = JSON.parse(text)
      if ('channel' in message) {
        const heardBy = [...(listeners.get(message.channel) ?? [])]
        for (const listener of heardBy) listener(message.value)
        if (heardBy.length === 0) unheard.set(message.channel, message.value)
        return
      }
      const call = waiting.get(message.id)
      waiting.delete(message.id)
      if ('failure' in message) {
        const { failure, isForPerson } = message
        call?.reject(Object.assign(new Error(failure), { isForPerson } satisfies FailureKind))
      } else call?.resolve(message.value as never)
    },
  })

  return {
    request(channel, ...args) {
      const id = ++lastId
      send(JSON.stringify({ id, channel, args }))
      return new Promise((resolve, reject) => {
        waiting.set(id, { resolve, reject })
      })
    },
    tell(channel, ...args) {
      send(JSON.stringify({ channel, args }))
    },
    listen(channel, listener) {
      const own = (value: unknown) => listener(value)
      const others = listeners.get(channel) ?? new Set()
      listeners.set(channel, others.add(own))
      if (unheard.has(channel)) {
        const value = unheard.get(channel)
        unheard.delete(channel)
        own(value)
      }
      return () => others.delete(own)
    },
  }
}

/**
 * For pages of others, which could make up events without end: of each kind, some are told in a second,
 * and then the last one.
 */
export function unhurried(line: Line): Line {
  const perSecond = 20
  const told = new Map<string, { count: number; last: unknown[] | null }>()
  function tell(channel: string, ...args: unknown[]) {
    const kind = told.get(channel) ?? { count: 0, last: null }
    if (kind.count === 0) {
      told.set(channel, kind)
      setTimeout(() => {
        told.delete(channel)
        if (kind.last) tell(channel, ...kind.last)
      }, 1000)
    }
    kind.count += 1
    if (kind.count > perSecond) kind.last = args
    else line.tell(channel, ...args)
  }
  return { ...line, tell }
}
