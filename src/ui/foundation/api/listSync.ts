import type { ListNews, VersionCountsDelta } from '../../../shared/items.ts'
import type { UnresolvedNews, UnresolvedVariables } from '../../../shared/text/variableUsage.ts'

type Counts = ReadonlyMap<string, number>

/** By the items' ids. A map of tens of thousands is copied much faster than an object. */
export type VersionCounts = { blocks: Counts; prompts: Counts }

export const EMPTY_VERSION_COUNTS: VersionCounts = { blocks: new Map(), prompts: new Map() }
export const EMPTY_UNRESOLVED: UnresolvedVariables = { blocks: {}, prompts: {} }

/** News that doesn't fit what is held; the whole list is read instead. */
export class ListNewsError extends Error {
  override readonly name = 'ListNewsError'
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
export function applyListNews<Item extends { id: string }>(
  held: Item[],
  news: ListNews<Item>,
): Item[] {
  if (news.full) return news.items
  const { items, after, gone } = news
  if (items.length === 0 && gone.length === 0) return held
  const changed = new Set([...gone, ...items.map(({ id }) => id)])
  const itemAfter = new Map(after.map((id, index) => [id, items[index]!]))
  const next: Item[] = []
  const add = (item: Item | undefined) => {
    for (; item; item = itemAfter.get(item.id)) next.push(item)
  }
  add(itemAfter.get(null))
  let left = 0
  for (const item of held) {
    if (changed.has(item.id)) left += 1
    else add(item)
  }
  if (items.length === 0 && left === 0) return held
  if (next.length < held.length - left + items.length) {
    throw new ListNewsError('changed items stand after one that the list does not have')
  }
  return next
}

export function applyVersionCountsDelta(
  held: VersionCounts,
  { full, counts, changed, removed }: VersionCountsDelta,
): VersionCounts {
  if (full) {
    if (!counts) throw new ListNewsError('a full answer without counts')
    return {
      blocks: new Map(Object.entries(counts.blocks)),
      prompts: new Map(Object.entries(counts.prompts)),
    }
  }
  const blocks = applyCounts(held.blocks, changed?.blocks, removed?.blocks)
  const prompts = applyCounts(held.prompts, changed?.prompts, removed?.prompts)
  return blocks === held.blocks && prompts === held.prompts ? held : { blocks, prompts }
}

/** The held ones themselves when nothing is new. */
function applyCounts(
  held: Counts,
  changed: Record<string, number> = {},
  removed: readonly string[] = [],
): Counts {
  const news = Object.entries(changed).filter(([id, count]) => held.get(id) !== count)
  const gone = removed.filter((id) => held.has(id))
  if (news.length === 0 && gone.length === 0) return held
  const next = new Map(held)
  for (const [id, count] of news) next.set(id, count)
  for (const id of gone) next.delete(id)
  return next
}

export function applyUnresolvedNews(
  held: UnresolvedVariables,
  { full, blocks, prompts }: UnresolvedNews,
): UnresolvedVariables {
  if (full) return { blocks, prompts }
  const next = {
    blocks: applyNames(held.blocks, blocks),
    prompts: applyNames(held.prompts, prompts),
  }
  return next.blocks === held.blocks && next.prompts === held.prompts ? held : next
}

function applyNames(
  held: UnresolvedVariables['blocks'],
  news: UnresolvedVariables['blocks'],
): UnresolvedVariables['blocks'] {
  // No name holds a brace. An item without any isn't held.
  const changed = Object.entries(news).filter(
    ([id, names]) => (held[id] ?? []).join('}') !== names.join('}'),
  )
  if (changed.length === 0) return held
  const next = { ...held, ...Object.fromEntries(changed) }
  for (const [id, names] of changed) if (names.length === 0) delete next[id]
  return next
}
