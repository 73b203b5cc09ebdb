import type { LibraryOverviewEntry } from '../../shared/schemas/libraries.ts'

/** Where this computer stands in a library, which says what can be done from here. */
interface LibraryStanding {
  syncing: boolean
  isPrimary: boolean
  isApproving: boolean
  /** The approving computer, where the primary owner sits at another one. */
  elsewhere: string | null
}

export function standingIn({ library, sync }: LibraryOverviewEntry): LibraryStanding {
  if (!library.location || !sync) {
    const isPrimary = library.role === 'owner'
    return { syncing: false, isPrimary, isApproving: isPrimary, elsewhere: null }
  }
  const { primary, approving, approvingPc } = sync
  return {
    syncing: true,
    isPrimary: primary,
    isApproving: approving,
    elsewhere: primary && !approving ? (approvingPc ?? 'your approving computer') : null,
  }
}

/** What whoever waits for an approval has to hear instead; null as long as it may still come. */
export function declinedIn(
  entries: readonly LibraryOverviewEntry[],
  libraryId: string | undefined,
): string | null {
  const { sync } = entries.find(({ library }) => library.id === libraryId) ?? {}
  return sync?.issues.find(({ code }) => code === 'request-declined')?.message ?? null
}
