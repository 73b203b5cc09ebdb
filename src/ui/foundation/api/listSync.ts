import type { ListDelta, VersionCounts, VersionCountsDelta } from '../../../shared/items.ts'

export const EMPTY_VERSION_COUNTS: VersionCounts = { blocks: {}, prompts: {} }

/** A delta that doesn't fit what is held; the whole list is read instead. */
export class ListDeltaError extends Error {
  override readonly name = 'ListDeltaError'
}

interface ListSyncOptions<Value, Delta extends { cursor: string }> {
  /** Asks for what changed since a cursor; for all, when it is empty. */
  fetch: (cursor: string) => Promise<Delta>
  apply: (held: Value, delta: Delta) => Value
  initial: Value
  onChange: (value: Value) => void
}

interface ListSync {
  /** Loads what changed and gives the function that shows it, which must be called. */
  prepare(): Promise<() => void>
  refresh(): Promise<void>
  /** The next load reads the whole list. */
  reset(): void
}

/** Keeps a list of the back end up to date, asking only for what changed. */
export function createListSync<Value, Delta extends { cursor: string }>({
  fetch,
  apply,
  initial,
  onChange,
}: ListSyncOptions<Value, Delta>): ListSync {
  let value = initial
  let cursor = ''
  let epoch = 0
  let lastCommit = Promise.resolve()

  // A load starts from the list that the earlier one left: without its commit, this one
  // would apply to an older list, and the earlier answer would later replace the newer.
  async function prepare(): Promise<() => void> {
    const earlierCommit = lastCommit
    const { promise, resolve: finish } = Promise.withResolvers<void>()
    lastCommit = promise
    await earlierCommit
    try {
      const commit = await load()
      return () => {
        finish()
        commit()
      }
    } catch (error) {
      finish()
      throw error
    }
  }

  async function load(): Promise<() => void> {
    const loadEpoch = epoch
    const { delta, next } = await read(cursor)
    return () => {
      cursor = epoch === loadEpoch ? delta.cursor : ''
      if (next === value) return
      value = next
      onChange(next)
    }
  }

  async function read(since: string): Promise<{ delta: Delta; next: Value }> {
    try {
      const delta = await fetch(since)
      return { delta, next: apply(value, delta) }
    } catch (error) {
      if (since === '') throw error
      return read('')
    }
  }

  return {
    prepare,
    async refresh() {
      const commit = await prepare()
      commit()
    },
    reset() {
      epoch++
      cursor = ''
    },
  }
}

/** Loads several lists at once and shows them in one step, so that they always fit each other. */
export async function refreshTogether(lists: (ListSync | undefined)[]): Promise<void> {
  const distinct = [...new Set(lists)]
  const loads = await Promise.allSettled(distinct.map((list) => list?.prepare()))
  for (const load of loads) if (load.status === 'fulfilled') load.value?.()
  const failed = loads.find((load) => load.status === 'rejected')
  if (failed) throw failed.reason
}

/** Items that did not change stay the very same values, so that nothing redraws for them. */
export function applyListDelta<Item extends { id: string }>(
  held: Item[],
  { full, items, ids }: ListDelta<Item>,
): Item[] {
  if (full) return items
  if (!ids) {
    if (items.length > 0) throw new ListDeltaError('a delta with changes but no ids')
    return held
  }
  const known = new Map([...held, ...items].map((item) => [item.id, item]))
  return ids.map((id) => {
    const item = known.get(id)
    if (!item) throw new ListDeltaError(`the list has no item ${id}`)
    return item
  })
}

export function applyVersionCountsDelta(
  held: VersionCounts,
  { full, counts, changed, removed }: VersionCountsDelta,
): VersionCounts {
  if (full) {
    if (!counts) throw new ListDeltaError('a full answer without counts')
    return counts
  }
  if (!changed && !removed) return held
  return {
    blocks: applyCounts(held.blocks, changed?.blocks, removed?.blocks),
    prompts: applyCounts(held.prompts, changed?.prompts, removed?.prompts),
  }
}

type Counts = VersionCounts['blocks']

function applyCounts(held: Counts, changed: Counts = {}, removed: string[] = []): Counts {
  const gone = new Set(removed)
  const entries = Object.entries({ ...held, ...changed })
  return Object.fromEntries(entries.filter(([id]) => !gone.has(id)))
}
