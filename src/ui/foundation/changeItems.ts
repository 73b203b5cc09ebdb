/*
 * Applies one change to many items, part by part, and sorts every item into done or failed. Each
 * part is one request, whose answer becomes a lookup from an item to its refusal. Refusals and
 * failed requests end up in the outcome as sentences for the person.
 */
import { MAX_CHANGED_AT_ONCE } from '../../shared/libraries.ts'
import type { ItemsChange, ItemsChangeInput } from '../../shared/schemas/itemChanges.ts'
import { apiClient } from './api/apiClient.ts'
import { problemSentence } from './api/problemSentence.ts'
import { ApiError } from './api/request.ts'
import type { BulkOutcome } from './runBulk.ts'

export type ItemRef = ItemsChangeInput['items'][number]

/**
 * Does one thing with many blocks and prompts, in one request however many they are. One that is
 * refused stops no other.
 */
export async function changeItems<Item>(
  items: readonly Item[],
  refOf: (item: Item) => ItemRef,
  change: ItemsChange,
  client: Pick<typeof apiClient, 'items'> = apiClient,
): Promise<BulkOutcome<Item>> {
  const outcome: BulkOutcome<Item> = { done: [], failed: [] }
  // The parts go one after another: with a limit of 100, 250 items would make requests of 100, 100
  // and 50. An empty list sends none.
  for (let start = 0; start < items.length; start += MAX_CHANGED_AT_ONCE) {
    const part = items.slice(start, start + MAX_CHANGED_AT_ONCE)
    const refusalOf = await changePart(part.map(refOf), change, client)
    for (const item of part) {
      // `refOf` runs a second time here, so it has to give the same type and id for an item as
      // before.
      const refusal = refusalOf(refOf(item))
      if (refusal === undefined) outcome.done.push(item)
      else outcome.failed.push({ item, ...refusal })
    }
  }
  return outcome
}

interface Refusal {
  message: string
  code?: string
}

/** Gives why one of them was refused, or undefined; without an answer, all of them were. */
async function changePart(
  items: ItemRef[],
  change: ItemsChange,
  client: Pick<typeof apiClient, 'items'>,
): Promise<(item: ItemRef) => Refusal | undefined> {
  try {
    const { failed } = await client.items.change({ items, change })
    // Keyed by type and id together, so that a block and a prompt with the same id stay apart.
    const refusals = new Map(failed.map((each) => [keyOf(each), each]))
    return (item) => {
      const refusal = refusals.get(keyOf(item))
      if (!refusal) return undefined
      const { message, code } = refusal
      // Wrapped in an `ApiError`, because `problemSentence` shows a plain error's message only if
      // it is marked for the person.
      return { message: problemSentence(new ApiError(message)), ...(code && { code }) }
    }
  } catch (error) {
    // A failed request counts against its own part only: earlier parts stay done, and later ones
    // are still tried.
    const message = problemSentence(error, 'That didn’t work.')
    return () => ({ message })
  }
}

function keyOf({ entityType, id }: ItemRef): string {
  return `${entityType} ${id}`
}
