import type { PassContext } from '../folder/passContext.ts'
import { same } from '../format/canonical.ts'
import { canBeSettledBy, endsOwnAuthority, followersIn, openForks } from '../members/forks.ts'
import { loadSeenRecords, signedAllSince } from '../store/records.ts'

/**
 * The first version that several follow which nothing tells apart, if this computer can sign in their
 * place: what others have changed since, it would undo. `other` is one that it doesn't follow. `isFinal`: no
 * version by the same key can take their place any more, but perhaps `settledBy` can. Null for none.
 */
export function undecidedFork({ chain, libraryId }: PassContext) {
  const seen = loadSeenRecords(libraryId)
  if (seen.size === chain.length) return null
  const followers = followersIn(seen.values())
  const fork = openForks(chain, followers).find(
    ({ before, isForPeople }) => !isForPeople && signedAllSince(libraryId, before.version),
  )
  if (!fork) return null
  const { before, versions } = fork
  // Those of the person's own key stand above those of a computer.
  const byPerson = versions.find(({ signer }) => signer.personId !== undefined)
  const followed = chain[before.version]
  const other = versions.find((version) => !followed || !same(version, followed))!
  const { signer } = byPerson ?? versions[0]
  const isFinal = versions.some(
    (version) => same(version.signer, signer) && endsOwnAuthority(before, version),
  )
  const settledBy = canBeSettledBy(before, versions, followers)?.by ?? null
  return { before, other, signer, isFinal, settledBy }
}
