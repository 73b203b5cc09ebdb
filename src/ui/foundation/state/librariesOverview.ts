import { type Library, PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { whyReadOnly } from '../../../shared/libraries.ts'
import type { LibraryOverviewEntry } from '../../../shared/schemas/libraries.ts'
import { listWords } from '../../../shared/text/listWords.ts'

/** Whose items a question is about. */
export interface Owners {
  /** The library of a team that has them all; null where some are one's own, or another team's. */
  team: string | null
  /** "2 in Personal and 1 in Harbour Bikes"; empty where one library has them all. */
  shares: string
}

/** What the screens ask about the libraries on this computer. */
export function describeLibraries(entries: readonly LibraryOverviewEntry[]) {
  const libraries = entries.map(({ library }) => library)
  const getLibrary = (id: string): Library | undefined => libraries.find((it) => it.id === id)

  /** Why nothing in a library can be changed here; empty where it can. */
  function readOnlyReason(id: string): string {
    const entry = entries.find(({ library }) => library.id === id)
    return entry?.library.role === 'reader' ? whyReadOnly(entry) : ''
  }

  return {
    libraries,
    getLibrary,
    hasTeamLibraries: libraries.some(({ kind }) => kind === 'team'),
    /** The libraries that items may be moved into. */
    moveTargets: entries
      .filter(({ library, sync }) => library.role !== 'reader' && sync?.member !== false)
      .map(({ library: { id, name } }) => ({ id, name })),

    readOnlyReason,
    /** The same for several things; where some can be changed, it is empty, too. */
    whyAllReadOnly(items: readonly { libraryId: string }[]): string {
      const reasons = items.map(({ libraryId }) => readOnlyReason(libraryId))
      return reasons.includes('') ? '' : (reasons[0] ?? '')
    },

    libraryName(id: string): string {
      return getLibrary(id)?.name ?? (id === PERSONAL_LIBRARY_ID ? 'Personal' : 'Library')
    },

    /** Names the team whose items a question is about; null when they are nobody else's. */
    teamLibraryNameFor(libraryIds: readonly string[]): string | null {
      const teams = libraries.filter(({ id, kind }) => kind === 'team' && libraryIds.includes(id))
      return teams.length > 1 ? 'their team libraries' : (teams[0]?.name ?? null)
    },

    ownersOf(items: readonly { libraryId: string }[]): Owners {
      const counts = Map.groupBy(items, ({ libraryId }) => libraryId)
      const owners = libraries.filter(({ id }) => counts.has(id))
      if (owners.length > 1) {
        const shares = owners.map(({ id, name }) => `${counts.get(id)!.length} in ${name}`)
        return { team: null, shares: listWords(shares) }
      }
      return { team: owners[0]?.kind === 'team' ? owners[0].name : null, shares: '' }
    },
  }
}

/**
 * Gives a function that takes each new overview, and reloads the lists when something arrived from
 * another computer, or a library came or went. The next overview tries again what failed.
 */
export function createChangeWatch(reload: () => Promise<void>) {
  let before: ReadonlyMap<string, number> | null = null
  return async (entries: readonly LibraryOverviewEntry[]) => {
    const now = new Map(entries.map(({ library, changes }) => [library.id, changes]))
    if (before && haveLibrariesChanged(before, now)) await reload()
    before = now
  }
}

function haveLibrariesChanged(
  before: ReadonlyMap<string, number>,
  now: ReadonlyMap<string, number>,
): boolean {
  return before.size !== now.size || [...now].some(([id, changes]) => before.get(id) !== changes)
}
