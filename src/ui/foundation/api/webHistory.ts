/*
 * Lists the web history, whole or narrowed, and removes one entry or all of them.
 */
import { ask } from './ask.ts'

interface WebHistoryFields {
  q?: string | undefined
  limit?: number
  /** Only what was visited before this time. */
  before?: string | undefined
}

export const webHistory = {
  // An empty `q` is passed as null, just like a missing one.
  list: ({ q, limit, before }: WebHistoryFields = {}) =>
    ask('GET /web-history', { q: q || null, limit, before }),
  remove: (id: string) => ask('DELETE /web-history/:id', { id }),
  removeAll: () => ask('DELETE /web-history'),
}
