import type { IdentityStatus } from '../../../shared/items.ts'

/** Keys alone help nobody who has lost their computers: the kit for them may never have been saved. */
export function hasSavedKit(identity: IdentityStatus | null): boolean {
  return identity?.exists === true && !identity.needsKitConfirmation
}
