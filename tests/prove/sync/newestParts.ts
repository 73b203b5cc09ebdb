import assert from 'node:assert/strict'
import { hasParts, partsOf, sentTimes } from '../../../src/main/sync/changes/items/partTimes.ts'
import type { Line } from '../../../src/main/sync/changes/testPcs.ts'
import type { PcState } from './same.ts'

type Change = { ts: string; columns: Record<string, unknown> }

/** Whether each part of each item is as the newest of all changes to it says, whatever else changed meanwhile. */
export function assertNewestParts(library: string, lines: readonly Line[], { libraries }: PcState) {
  const newest = new Map<string, Change[]>()
  const left = new Set<string>()
  for (const line of lines) {
    const payload = JSON.parse(line.payload)
    const { kind, id, row } = payload
    if (!hasParts(kind)) continue
    const times = sentTimes(kind, payload, line)
    // What went to another library comes back as another item.
    if (Object.keys(row).length === 0) left.add(`${kind} ${id}`)
    else {
      for (const [part, columns] of partsOf(kind)) {
        // Two files of one path can't both have it.
        if (part === 'path') continue
        const { ts, isNew } = times.get(part)!
        if (!isNew) continue
        const key = `${kind} ${id} ${part}`
        const known = newest.get(key) ?? []
        if (known.length > 0 && known[0].ts > ts) continue
        const change = { ts, columns: Object.fromEntries(columns.map((name) => [name, row[name]])) }
        newest.set(key, known[0]?.ts === ts ? [...known, change] : [change])
      }
    }
  }
  const state = libraries.get(library)!
  for (const [key, changes] of newest) {
    const item = key.slice(0, key.lastIndexOf(' '))
    if (!(item in state) || left.has(item)) continue
    const { row } = state[item] as { row: Record<string, unknown> }
    const isNewest = changes.some(({ columns }) =>
      Object.entries(columns).every(([name, value]) => row[name] === value),
    )
    assert.ok(isNewest, `${key} isn’t as its newest change says: ${JSON.stringify(changes)}`)
  }
}
