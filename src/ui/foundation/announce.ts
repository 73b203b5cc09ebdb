/**
 * What a screen reader is told where only the eye sees that something was done. What a visible
 * message with a role of its own says, isn't said here once more.
 */

let announced = { text: '', count: 0 }
const listeners = new Set<() => void>()

/** Empty: there is nothing to tell. */
export function announce(text: string) {
  if (text === '') return
  announced = { text, count: announced.count + 1 }
  for (const listener of listeners) listener()
}

export function lastAnnounced(): Readonly<typeof announced> {
  return announced
}

export function onAnnounced(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}
