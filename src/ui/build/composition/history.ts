/** A value with those that it had before, and those that undo has left. */
export interface History<Value> {
  past: readonly Value[]
  state: Value
  /** The next one first. */
  future: readonly Value[]
}

export function startHistory<Value>(state: Value): History<Value> {
  return { past: [], state, future: [] }
}

export function nextStep<Value>({ past, state }: History<Value>, next: Value): History<Value> {
  return { past: [...past, state], state: next, future: [] }
}

export function undo<Value>(history: History<Value>): History<Value> {
  const { past, state, future } = history
  if (past.length === 0) return history
  return { past: past.slice(0, -1), state: past[past.length - 1], future: [state, ...future] }
}

export function redo<Value>(history: History<Value>): History<Value> {
  const { past, state, future } = history
  if (future.length === 0) return history
  return { past: [...past, state], state: future[0], future: future.slice(1) }
}
