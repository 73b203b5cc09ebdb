/*
 * Keeps the list of models on offer, reads it again when it has grown old, and answers from memory
 * in between. `view` and `resolve` both ask for a refresh first, share the one that is under way,
 * and then take a snapshot. `view` waits only for a limited time and only when nothing was ever
 * read, while `resolve` waits for the read to end. Until a read has succeeded, the snapshot holds
 * the single fallback model.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { LocalModelError, MODEL_MESSAGES } from './localModelError.ts'
import { type CatalogLocation, fetchCatalog, type ModelCatalogEntry } from './manifests.ts'

/**
 * A list counts as fresh for 5 minutes. After a failure the next try waits 30 seconds, so that
 * repeated views don't each send a request.
 */
const CATALOG_TTL_MS = 5 * 60_000
const CATALOG_FAILURE_TTL_MS = 30_000
const VIEW_WAIT_MS = 1500

type CatalogDeps = {
  fetch: typeof fetch
  location(): CatalogLocation | null
  /** The model on offer while no catalogue can be read. */
  fallback(): ModelCatalogEntry
  now?: () => number
}

type CatalogView = { models: ModelCatalogEntry[]; fromCatalog: boolean }

/** The models on offer, as last read. A failed read keeps what an earlier one brought. */
export class ModelCatalog {
  readonly #deps: CatalogDeps
  readonly #now: () => number
  #read: { models: ModelCatalogEntry[]; at: number } | null = null
  #failure: { error: LocalModelError; at: number } | null = null
  #reading: Promise<void> | null = null

  constructor(deps: CatalogDeps) {
    this.#deps = deps
    this.#now = deps.now ?? Date.now
  }

  /** Waits for nothing. */
  snapshot(): CatalogView {
    const models = this.#read?.models ?? [this.#deps.fallback()]
    // A copy, so that callers can't change the list that is kept.
    return { models: structuredClone(models), fromCatalog: this.#read !== null }
  }

  /** Never fails. A read that takes longer fills the next view. */
  async view(waitMs = VIEW_WAIT_MS): Promise<CatalogView> {
    const reading = this.#refreshIfStale()
    // With an older list at hand the read goes on in the background, and that list is returned at
    // once.
    if (reading && !this.#read) {
      const enough = new AbortController()
      // Aborting clears the timer when the read was quicker. The sleep then rejects, which is why
      // its error is swallowed.
      const limit = sleep(waitMs, undefined, { signal: enough.signal, ref: false }).catch(() => {})
      await Promise.race([reading, limit])
      enough.abort()
    }
    return this.snapshot()
  }

  /** The model that a request names, or the default one. */
  async resolve(name?: string): Promise<ModelCatalogEntry> {
    await this.#refreshIfStale()
    const { models, fromCatalog } = this.snapshot()
    const found = models.find((model) => (name === undefined ? model.default : model.name === name))
    if (found) return found
    // When only the fallback was searched, the reason the catalogue couldn't be read says more
    // than "not offered". Once a list was read, a missing name is really not offered.
    if (!fromCatalog && this.#failure) throw this.#failure.error
    throw new LocalModelError(404, MODEL_MESSAGES.notOffered)
  }

  #refreshIfStale(): Promise<void> | null {
    const location = this.#deps.location()
    const now = this.#now()
    const isFresh = this.#read && now - this.#read.at < CATALOG_TTL_MS
    const hasJustFailed = this.#failure && now - this.#failure.at < CATALOG_FAILURE_TTL_MS
    // Null means there is nothing to wait for: no location, a list still fresh, or a failure just
    // now. With a failure 10 seconds old even an outdated list isn't read again.
    if (!location || isFresh || hasJustFailed) return null
    this.#reading ??= this.#refresh(location).finally(() => {
      this.#reading = null
    })
    return this.#reading
  }

  /**
   * Keeps its error in `#failure` instead of rejecting, so that `view` can leave the promise
   * running without a handler.
   */
  async #refresh(location: CatalogLocation) {
    try {
      const models = await fetchCatalog(this.#deps.fetch, location)
      this.#read = { models, at: this.#now() }
      this.#failure = null
    } catch (cause) {
      const error =
        cause instanceof LocalModelError
          ? cause
          : new LocalModelError(502, MODEL_MESSAGES.badManifest)
      this.#failure = { error, at: this.#now() }
    }
  }
}
