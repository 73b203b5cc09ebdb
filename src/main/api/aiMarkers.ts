import type { AiMarker, EntityType } from '../../shared/items.ts'
import { resolveVersionAiMarker } from '../library/aiRuns.ts'
import type { AiRunIds } from './aiRunIds.ts'

/** The accepted AI rewrite behind a save; the item's id is null while it is new. */
export function aiMarkerFor(
  { item }: AiRunIds,
  owner: EntityType,
  itemId: string | null,
): AiMarker | null {
  return item === undefined ? null : resolveVersionAiMarker(item, owner, itemId)
}

/** The AI rewrites behind the new blocks of a save from code, by position. */
export function newBlockAiMarkersFor({ newBlocks }: AiRunIds): Map<number, AiMarker> {
  const markers = new Map<number, AiMarker>()
  for (const [index, runId] of newBlocks) {
    const marker = resolveVersionAiMarker(runId, 'block', null)
    if (marker) markers.set(index, marker)
  }
  return markers
}
