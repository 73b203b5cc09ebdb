import type { EntityType } from '../../shared/items.ts'
import { unfilledVariables } from '../library/variables/variableReports.ts'
import { isAiAppRequest } from '../storage/requestContext.ts'

/** The window shows what an item still needs; an AI app hears it with the answer to its save, or move. */
export function withUnfilled<Saved extends { id: string }>(
  kind: EntityType,
  saved: Saved,
): Saved & { unresolvedVariables?: string[] } {
  const names = isAiAppRequest() ? unfilledVariables(kind, saved.id) : []
  return names.length > 0 ? { ...saved, unresolvedVariables: names } : saved
}
