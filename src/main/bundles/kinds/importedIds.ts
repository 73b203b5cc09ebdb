import { randomUUID } from 'node:crypto'
import type { BundleList } from '../bundle.ts'

type Kind = BundleList | 'aiRuns' | 'ownCopies'

/** Under which ids the items of a bundle are stored. */
export class ImportedIds {
  readonly #maps = new Map<Kind, Map<string, string>>()

  set(kind: Kind, id: string, stored: string) {
    const ids = this.#maps.get(kind) ?? new Map()
    this.#maps.set(kind, ids.set(id, stored))
  }

  /** Null for an item that the bundle doesn't hold. */
  find(kind: Kind, id: unknown): string | null {
    return typeof id === 'string' ? (this.#maps.get(kind)?.get(id) ?? null) : null
  }

  /** An id that isn't in its map stays. */
  of(kind: Kind, id: unknown): string {
    return this.find(kind, id) ?? String(id)
  }

  /** As above, for an item that is stored now: from here on it is found. */
  store(kind: Kind, id: unknown): string {
    const stored = this.of(kind, id)
    this.set(kind, String(id), stored)
    return stored
  }

  /** Of the copy that a prompt and its versions have of a block which only its library has. */
  ofOwnCopy(promptId: string, blockId: string): string {
    const key = `${promptId} ${blockId}`
    if (!this.find('ownCopies', key)) this.set('ownCopies', key, randomUUID())
    return this.of('ownCopies', key)
  }

  all(kind: Kind): Record<string, string> {
    return Object.fromEntries(this.#maps.get(kind) ?? [])
  }
}
