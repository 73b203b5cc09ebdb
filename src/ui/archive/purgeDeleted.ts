import { MAX_PURGED_AT_ONCE } from '../../shared/libraries.ts'
import type { PurgeResult, RecentlyDeletedItem } from '../../shared/schemas/deletedItems.ts'
import { apiClient } from '../foundation/api/apiClient.ts'

/** Removes deleted items for good, however many they are. */
export async function purgeDeleted(
  items: readonly Pick<RecentlyDeletedItem, 'entityType' | 'id'>[],
  purge = apiClient.recentlyDeleted.purge,
): Promise<PurgeResult> {
  const result: PurgeResult = { purged: 0, skipped: [] }
  for (let start = 0; start < items.length; start += MAX_PURGED_AT_ONCE) {
    const part = items.slice(start, start + MAX_PURGED_AT_ONCE)
    const { purged, skipped } = await purge(part.map(({ entityType, id }) => ({ entityType, id })))
    result.purged += purged
    result.skipped.push(...skipped)
  }
  return result
}
