/** Where every save of an item that is there already is settled with what others have done to it meanwhile. */

import { AppError } from '../../shared/errors.ts'
import { changedMeanwhile } from '../../shared/saves/changedMeanwhile.ts'
import { settleSave } from '../../shared/saves/settleSave.ts'
import type { Begun } from '../../shared/schemas/began.ts'

/** Both sides have changed the same thing, and nothing of the save is written. */
class ChangedMeanwhileError extends AppError {
  constructor(overtaken: Record<string, unknown>) {
    const details = { changed: Object.keys(overtaken), stored: overtaken }
    super(409, changedMeanwhile(overtaken), 'CHANGED_MEANWHILE', details)
  }
}

class MovedMeanwhileError extends AppError {
  constructor(libraryId: string) {
    super(
      409,
      'This was moved to another library meanwhile, so it wasn’t changed. Look at it there first: others may see it.',
      'MOVED_MEANWHILE',
      { libraryId },
    )
  }
}

/** What of the save is to be written to the item as it is stored. */
export function settled<Patch extends object>(
  save: Begun<Patch>,
  stored: object,
  libraryId: string,
): Partial<Patch> {
  assertNotMoved(save.began?.libraryId, libraryId)
  const { patch, overtaken } = settleSave(save, stored)
  assertNotOvertaken(overtaken)
  return patch
}

/** `seenIn`: the library that the caller knows the item in, if it says so. */
export function assertNotMoved(seenIn: string | undefined, libraryId: string) {
  if (seenIn !== undefined && seenIn !== libraryId) throw new MovedMeanwhileError(libraryId)
}

export function assertNotOvertaken(overtaken: Record<string, unknown>) {
  if (Object.keys(overtaken).length > 0) throw new ChangedMeanwhileError(overtaken)
}
