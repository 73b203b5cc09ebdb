/** Who is asking: follows one request of the local API through everything it awaits. */

import { AsyncLocalStorage } from 'node:async_hooks'
import type { DatabaseSync } from 'node:sqlite'
import { thisDeviceId } from './device.ts'

/** The interface, the browser extension, or an AI app (an outside agent or our own chat's tools). */
export type ApiClientKind = 'renderer' | 'extension' | 'mcp'

type ClientContext = { client: ApiClientKind; countedLibraries: Set<string> }

const context = new AsyncLocalStorage<ClientContext | null>()

export function runAsClient<Result>(client: ApiClientKind, body: () => Result): Result {
  return context.run({ client, countedLibraries: new Set() }, body)
}

/**
 * For what a request sets off but doesn't wait for (sync, backups, timers): it works
 * for this computer, not for the app that happened to ask first.
 */
export function runWithoutClient<Result>(body: () => Result): Result {
  return context.run(null, body)
}

/** Null outside requests. */
export function currentClient(): ApiClientKind | null {
  return context.getStore()?.client ?? null
}

export function isAiAppRequest(): boolean {
  return currentClient() === 'mcp'
}

/** True once for each library within a request; always outside requests. */
export function firstTouchOfLibrary(libraryId: string): boolean {
  const counted = context.getStore()?.countedLibraries
  if (counted?.has(libraryId)) return false
  counted?.add(libraryId)
  return true
}

/** After a write that was undone: the request's next one is its first again. */
export function forgetTouchOfLibrary(libraryId: string) {
  context.getStore()?.countedLibraries.delete(libraryId)
}

type ChangeStamp = { by: string; via: 'app' | 'ai-app' }

/** What every written row records. Never kept: making keys gives this computer another id. */
export function changeStamp(db: DatabaseSync): ChangeStamp {
  return { by: thisDeviceId(db), via: isAiAppRequest() ? 'ai-app' : 'app' }
}
