/**
 * Items that came to a library from another one. Whoever moved them there still has their whole history, but for the
 * others it begins with the text that came: no line brings them more, and neither does the library's file.
 */

import type { DatabaseSync } from 'node:sqlite'
import { recallAll, remember } from '../storage/remembered/recall.ts'
import { versionTime } from './versionOrder.ts'

/** Before or after the version that the coming makes, if it makes one. */
export function noteComing(
  db: DatabaseSync,
  libraryId: string,
  { kind, id }: { kind: string; id: string },
  at: string,
) {
  if (kind !== 'block' && kind !== 'prompt') return
  // Another computer's clock may have dated what was written before it came.
  remember(db, libraryId, 'came', [id, kind], { cameAt: versionTime(db, kind, id, at) })
}

/** For items that go on under other ids. */
export function keepComings(
  db: DatabaseSync,
  libraryId: string,
  nextIds: ReadonlyMap<string, string>,
) {
  for (const { key, cameAt } of recallAll(db, libraryId, 'came')) {
    const [id, kind] = key
    const nextId = nextIds.get(id)
    if (nextId) remember(db, libraryId, 'came', [nextId, kind], { cameAt })
  }
}
