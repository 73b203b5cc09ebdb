import type { PassContext } from '../folder/passContext.ts'
import { same } from '../format/canonical.ts'
import { type MemberListRecord, versionHash } from '../format/records.ts'
import { canBeSettledBy, endsOwnAuthority, removalsAbove } from '../members/forks.ts'
import type { MemberListOp } from '../members/operations.ts'
import { identityPublicOf, memberById } from '../members/record.ts'
import { loadSeenRecords, signedAllSince } from '../store/records.ts'
import { SyncError } from '../texts/syncError.ts'
import { signInPlace } from './takeApprovingRole.ts'

/**
 * Two of the primary owner's computers have replaced the keys at the same moment, each by the former ones. Both
 * versions count alike, and no other by those keys could take their place: one of the approving computer does.
 */
export async function settleResets(ctx: PassContext) {
  const fork = ctx.row.stopped === null && ctx.writable ? forkOfResets(ctx) : null
  if (!fork) return
  const { chain } = ctx
  const { before, versions } = fork
  const followed = chain[before.version]
  const resets = versions.filter((version) => endsOwnAuthority(before, version))
  const kept = resets.find((version) => followed && same(version, followed)) ?? resets[0]
  const other = versions.find((version) => version !== kept)!
  const seen = loadSeenRecords(ctx.libraryId).values()
  const removals = removalsAbove(before, seen)
  try {
    await signInPlace(ctx, { before, other }, [resetOf(kept), ...removals], null)
  } catch (error) {
    ctx.chain = chain
    if (!(error instanceof SyncError)) throw error
  }
}

/** Null where there is none, or this computer can't settle it. */
function forkOfResets({ libraryId, chain, device: { deviceId } }: PassContext) {
  const seen = loadSeenRecords(libraryId)
  if (seen.size === chain.length) return null
  const followers = Map.groupBy(seen.values(), ({ prev }) => prev)
  for (const before of chain) {
    const versions = followers.get(versionHash(before)) ?? []
    if (canBeSettledBy(before, versions) !== deviceId) continue
    // What others have changed since, it would undo.
    return signedAllSince(libraryId, before.version + 1) ? { before, versions } : null
  }
  return null
}

function resetOf(version: MemberListRecord): MemberListOp {
  const { memberId, identity, devices } = memberById(version, version.primaryOwner)!
  const { deviceId, signingPublicKey, encryptionPublicKey, certificate } = devices.find(
    (device) => device.certificate?.personId === identity.personId,
  )!
  return {
    type: 'reset-identity',
    memberId,
    identity: identityPublicOf(identity),
    device: { deviceId, signingPublicKey, encryptionPublicKey },
    certificate: certificate!,
    revokeOthers: false,
  }
}
