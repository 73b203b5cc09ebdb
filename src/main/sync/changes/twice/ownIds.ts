/**
 * A library that came back from a backup, or from a file in the place of what it held, has the ids of the one
 * that was saved. That one may still be shared, and no id can stand for an item in two libraries. So the copy
 * gets ids of its own: where the other one is joined, and before it is shared itself.
 */

import type { DatabaseSync } from 'node:sqlite'
import { PERSONAL_LIBRARY_ID } from '../../../../shared/items.ts'
import { giveOtherIds } from '../../../library/becomeAnother.ts'
import { getDb } from '../../../storage/database.ts'
import { getLibrary, isPersonalLibrary } from '../../../storage/libraries.ts'
import { writeWhole } from '../../../storage/longTransaction.ts'
import { readClock } from '../../../storage/remembered/clocks.ts'
import { recall } from '../../../storage/remembered/recall.ts'
import { deleteSetting, hasSetting, writeSetting } from '../../../storage/settingRows.ts'
import type { Steps } from '../../../storage/transactions.ts'
import { kindIn } from '../items/kinds.ts'
import { type ItemKey, waitingRow } from '../items/outbox.ts'
import { rememberCopies } from './importedCopies.ts'

const savedIdsSetting = (libraryId: string) => `internal:savedIds:${libraryId}`

/** In the transaction that puts the library here. */
export function noteSavedIds(libraryId: string) {
  writeSetting(savedIdsSetting(libraryId), true)
}

/**
 * Of the ids in a file that comes into a shared library: those of items that have gone from it to another one,
 * and in a team's also of those that it never had. One's own may be on the person's next computer.
 */
export function idsFromElsewhere(
  db: DatabaseSync,
  libraryId: string,
  table: string,
  ids: readonly string[],
): string[] {
  const kind = kindIn(table)
  if (!kind) return []
  const isKnown = (id: string) =>
    isPersonalLibrary(libraryId) ||
    readClock(db, libraryId, kind, id) !== null ||
    waitingRow(db, libraryId, kind, id) !== null
  return ids.filter((id) => !isKnown(id) || recall(db, libraryId, 'movedAway', [id, kind]))
}

/** Before others hear of a team's library: they may have the saved one. */
export async function giveOwnIds(libraryId: string) {
  const setting = savedIdsSetting(libraryId)
  // One's other computers know the items of the personal library by their ids.
  if (isPersonalLibrary(libraryId) || !hasSetting(setting)) return
  const items = getDb()
    .prepare(`
      SELECT 'prompt' AS kind, id FROM prompts WHERE workspace_id = :libraryId
      UNION ALL SELECT 'block', id FROM blocks
        WHERE workspace_id = :libraryId AND scoped_to_prompt_id IS NULL
      UNION ALL SELECT 'folder', id FROM folders WHERE workspace_id = :libraryId
      UNION ALL SELECT 'variable', id FROM variables WHERE workspace_id = :libraryId`)
    .all({ libraryId }) as ItemKey[]
  await replaceIds(libraryId, items, [libraryId, PERSONAL_LIBRARY_ID])
  deleteSetting(setting)
}

/** `place` is the library in which it lies. Earlier versions didn't note that. */
export type ItemInTheWay = ItemKey & { place?: string }

/**
 * For a library of which all was read, and what kept some of it from being applied. One's own prompts go on
 * with what the others have. Gives whether more can be applied now.
 */
export async function makeRoom(
  libraryId: string,
  inTheWay: readonly ItemInTheWay[],
): Promise<boolean> {
  const db = getDb()
  // What has been in this library here was moved away, and the others hear of that.
  const copies = inTheWay.filter(({ kind, id }) => readClock(db, libraryId, kind, id) === null)
  let isAny = false
  for (const [place, items] of Map.groupBy(copies, (item) => item.place)) {
    if (!place || !isSavedCopy(place)) continue
    await replaceIds(place, items, [place])
    isAny = true
  }
  return isAny
}

/** Nobody else has what was saved from another library, as long as it isn't shared. */
function isSavedCopy(libraryId: string): boolean {
  return getLibrary(libraryId)?.location === null && hasSetting(savedIdsSetting(libraryId))
}

async function replaceIds(
  libraryId: string,
  items: readonly ItemKey[],
  namedIn: readonly string[],
) {
  function* write(db: DatabaseSync): Steps<void> {
    const ids = yield* giveOtherIds(db, libraryId, items, namedIn)
    if (!isPersonalLibrary(libraryId)) return
    // They may have moved to the team since: one's other computers will tell.
    const made = Object.fromEntries(ids)
    const copies = { prompts: made, blocks: made, folders: {}, variables: {} }
    yield* rememberCopies(db, { ...copies, notes: made, expected_outputs: made })
  }
  await writeWhole(true, write)
}
