/**
 * One change of many blocks and prompts. Each is judged by itself: one that is refused stops no other.
 * Only what can't go to another library alone is moved together, or not at all.
 */

import { AppError } from '../../shared/errors.ts'
import type { Block, Prompt } from '../../shared/items.ts'
import {
  type ItemsChange,
  type ItemsChangeInput,
  type ItemsChangeResult,
  RESTORED_MEANWHILE,
} from '../../shared/schemas/itemChanges.ts'
import { readsTheSame } from '../../shared/text/readingKey.ts'
import { deleteBlock, getBlock, setBlockArchived, updateBlock } from '../library/blocks/blocks.ts'
import { moveGroups } from '../library/moveGroups.ts'
import { moveBlock, movePrompt } from '../library/moves.ts'
import {
  deletePrompt,
  getPrompt,
  setPromptArchived,
  updatePrompt,
} from '../library/prompts/prompts.ts'
import { restoreDeletedItem } from '../library/recentlyDeleted.ts'
import { assertNotMoved } from '../library/settled.ts'
import { copyVariables } from '../library/variables/variables.ts'
import { inSlicesOf } from '../pace.ts'
import { getDb } from '../storage/database.ts'
import { withTransaction } from '../storage/transactions.ts'
import { HttpError } from './errors.ts'
import { libraryOf, NOT_FOUND, notFound, requireLibraryOf } from './requestHelpers.ts'

const OPERATIONS = {
  block: {
    get: getBlock,
    update: updateBlock,
    setArchived: setBlockArchived,
    remove: deleteBlock,
    moveTo: moveBlock,
  },
  prompt: {
    get: getPrompt,
    update: updatePrompt,
    setArchived: setPromptArchived,
    remove: deletePrompt,
    moveTo: movePrompt,
  },
}

/** Other requests are answered after so long, and not only after the last item. */
const SLICE_MS = 10

export async function changeItems({ items, change }: ItemsChangeInput): Promise<ItemsChangeResult> {
  const failed: ItemsChangeResult['failed'] = []
  const letOthersIn = inSlicesOf(SLICE_MS)
  const now = new Date().toISOString()
  for (const group of inGroups(items, change)) {
    await letOthersIn()
    try {
      withTransaction(getDb(), () => {
        const together = group.map(({ id }) => id)
        for (const item of group) changeItem(item, change, { together, now })
      })
    } catch (error) {
      if (!(error instanceof AppError)) console.error(error)
      const { message, code } = error instanceof AppError ? error : UNEXPECTED
      for (const { entityType, id } of group) {
        failed.push({ entityType, id, message, ...(code && { code }) })
      }
    }
  }
  const isAnyDone = failed.length < items.length
  if (change.type === 'move' && change.libraryId && change.variableIds && isAnyDone) {
    copyVariables(change.variableIds, change.libraryId)
  }
  return { failed }
}

const UNEXPECTED = { message: 'Internal server error', code: undefined }

type ChosenItem = ItemsChangeInput['items'][number]

/** Into another library prompts go first, with their blocks: the blocks alone could not leave them. */
function inGroups(items: readonly ChosenItem[], change: ItemsChange): ChosenItem[][] {
  if (change.type !== 'move' || change.libraryId === undefined) return items.map((item) => [item])
  const prompts = new Map(
    items.filter(({ entityType }) => entityType === 'prompt').map((item) => [item.id, item]),
  )
  return [
    ...moveGroups(getDb(), [...prompts.keys()]).map((ids) => ids.map((id) => prompts.get(id)!)),
    ...items.filter(({ entityType }) => entityType === 'block').map((item) => [item]),
  ]
}

/** `libraryId` is where the caller knows it. */
function changeItem(
  { entityType: type, id, libraryId: seenIn }: ChosenItem,
  change: ItemsChange,
  { together, now }: { together: readonly string[]; now: string },
) {
  const { get, update, setArchived, remove, moveTo } = OPERATIONS[type]
  if (change.type === 'undelete') {
    // One that came back with what uses it is there already.
    if (!restoreDeletedItem(type, id) && libraryOf(type, id) === null) {
      notFound('Deleted item not found')
    }
    return
  }
  if (change.type === 'delete') {
    const libraryId = libraryOf(type, id)
    if (libraryId === null) return
    assertNotMoved(seenIn, libraryId)
    if (change.onlyArchived && get(id, libraryId)?.archivedAt === null) {
      throw new HttpError(409, 'This was restored meanwhile, so it stays.', RESTORED_MEANWHILE)
    }
    remove(id, libraryId, now)
    return
  }
  const libraryId = requireLibraryOf(type, id, NOT_FOUND[type])
  const isThere = change.type === 'move' && change.libraryId === libraryId
  if (!isThere) assertNotMoved(seenIn, libraryId)
  switch (change.type) {
    case 'archive':
    case 'unarchive':
      setArchived(id, change.type === 'archive', libraryId)
      return
    case 'move': {
      const { folderId, libraryId: targetId = libraryId, withoutRemarks } = change
      // One that came along with a prompt is there already.
      if (targetId === libraryId) update(id, { folderId }, libraryId)
      else moveTo(id, targetId, folderId, { includeBlocks: true, together, withoutRemarks })
      return
    }
    case 'removeTag': {
      const { tags }: Block | Prompt = get(id, libraryId)!
      update(id, { tags: tags.filter((tag) => !readsTheSame(tag, change.tag)) }, libraryId)
    }
  }
}
