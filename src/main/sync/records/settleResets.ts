import type { PassContext } from '../folder/passContext.ts'
import { same } from '../format/canonical.ts'
import { type MemberListRecord, versionHash } from '../format/records.ts'
import { canBeSettledBy, followersIn, newKeysComputer, removalsAbove } from '../members/forks.ts'
import type { MemberListOp } from '../members/operations.ts'
import { identityPublicOf, memberById } from '../members/record.ts'
import { loadSeenRecords, signedAllSince } from '../store/records.ts'
import { SyncError } from '../texts/syncError.ts'
import { signInPlace } from './takeApprovingRole.ts'

/**
 * Two of the primary owner's computers have replaced the keys at the same moment, each by the former ones. Both
 * versions count alike, and no other by those keys could take their place: one of the approving computer does.
 * It keeps none that a computer made which the other side has removed, nor whom that one has put out.
 */
export async function settleResets(ctx: PassContext) {
  const fork = ctx.row.stopped === null && ctx.writable ? forkOfResets(ctx) : null
  if (!fork) return
  const { chain } = ctx
  const { before, versions, kept, seen } = fork
  const followed = chain[before.version]
  const reset = kept.find((version) => followed && same(version, followed)) ?? kept[0]
  const other = versions.find((version) => version !== reset)!
  const counting = seen.filter((version) => !versions.includes(version) || kept.includes(version))
  const removals = removalsAbove(before, counting)
  try {
    await signInPlace(ctx, { before, other }, [resetOf(reset), ...removals], null)
  } catch (error) {
    ctx.chain = chain
    if (!(error instanceof SyncError)) throw error
  }
}

/** Null where there is none, or this computer can't settle it. */
function forkOfResets({ libraryId, chain, device: { deviceId } }: PassContext) {
  const seen = loadSeenRecords(libraryId)
  if (seen.size === chain.length) return null
  const followers = followersIn(seen.values())
  for (const before of chain) {
    const versions = followers.get(versionHash(before)) ?? []
    const settlement = versions.length > 1 ? canBeSettledBy(before, versions, followers) : null
    if (settlement?.by !== deviceId) continue
    // What others have changed since, it would undo.
    const isFree = signedAllSince(libraryId, before.version + 1)
    return isFree ? { before, versions, kept: settlement.kept, seen: [...seen.values()] } : null
  }
  return null
}

function resetOf(version: MemberListRecord): MemberListOp {
  const { memberId, identity } = memberById(version, version.primaryOwner)!
  const { deviceId, signingPublicKey, encryptionPublicKey, certificate } = newKeysComputer(version)!
  return {
    type: 'reset-identity',
    memberId,
    identity: identityPublicOf(identity),
    device: { deviceId, signingPublicKey, encryptionPublicKey },
    certificate: certificate!,
    revokeOthers: false,
  }
}
