import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PurgeDeletedInputSchema } from '../../shared/schemas/deletedItems.ts'
import { purgeDeleted } from './purgeDeleted.ts'

test('any number of items is removed, in requests that the API takes', async () => {
  const items = Array.from({ length: 20_001 }, (_, index) => ({
    entityType: 'block' as const,
    id: `block-${index}`,
  }))
  const asked: string[] = []
  const { purged, skipped } = await purgeDeleted(items, async (items) => {
    asked.push(...PurgeDeletedInputSchema.parse({ items }).items.map(({ id }) => id))
    return { purged: items.length - 1, skipped: [{ ...items[0]!, reason: 'still-sharing' }] }
  })
  assert.deepEqual(
    asked,
    items.map(({ id }) => id),
  )
  assert.equal(purged, 19_998)
  assert.deepEqual(
    skipped.map(({ id }) => id),
    ['block-0', 'block-10000', 'block-20000'],
  )
})
