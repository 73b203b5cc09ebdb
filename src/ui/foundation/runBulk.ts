import { problemSentence } from './api/problemSentence.ts'

export interface BulkOutcome<Item> {
  done: Item[]
  failed: { item: Item; message: string; code?: string }[]
}

/** Does something with each item, a few at a time. One that fails stops no other. */
export async function runBulk<Item>(
  items: readonly Item[],
  action: (item: Item) => Promise<unknown>,
  concurrency = 6,
): Promise<BulkOutcome<Item>> {
  const outcome: BulkOutcome<Item> = { done: [], failed: [] }
  const waiting = items.values()

  async function work() {
    for (const item of waiting) {
      try {
        await action(item)
        outcome.done.push(item)
      } catch (error) {
        outcome.failed.push({ item, message: problemSentence(error, 'That didn’t work.') })
      }
    }
  }
  await Promise.all(Array.from({ length: Math.min(concurrency, items.length) }, work))
  return outcome
}
