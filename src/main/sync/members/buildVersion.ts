/** Makes the next version of a member list and signs it. What it contains is the caller's decision. */

import { canonicalBytes } from '../format/canonical.ts'
import {
  aeadEncrypt,
  b64,
  fromB64,
  newSymmetricKey,
  sealTo,
  secretboxSeal,
  signValue,
} from '../format/crypto.ts'
import { FORMAT } from '../format/ids.ts'
import { MAX_RECORD_VERSION, ZERO64 } from '../format/layout.ts'
import type { LibraryContext } from '../format/libraryFile.ts'
import {
  type Keyring,
  type MemberListRecord,
  type RecordPrivate,
  type RecordSigner,
  type VerifiedBoundary,
  versionHash,
} from '../format/records.ts'
import { boundaryOf } from './authority.ts'
import type { EpochKeys } from './epochKeys.ts'
import { activeDeviceIds, keyringRecipients, type MemberList } from './record.ts'

/** A computer signs with its own key, the primary owner also with the person's. */
export type VersionSigner =
  | { kind: 'device'; deviceId: string; signPrivateKey: Uint8Array }
  | { kind: 'person'; personId: string; signPrivateKey: Uint8Array }

type NewVersion = MemberList & {
  lib: LibraryContext
  /** Null for a library's first version. */
  prev: MemberListRecord | null
  signer: VersionSigner
  approvingDevice: string | null
  /** The keys that the signer holds. */
  epochKeys: EpochKeys
  /** How far the signer has read each computer's lines, its own included. */
  seen: ReadonlyMap<string, VerifiedBoundary>
  private: RecordPrivate
  closed?: boolean
  now?: Date
}

export function buildVersion(input: NewVersion): {
  version: MemberListRecord
  epochKeys: EpochKeys
} {
  const { lib, prev, signer, now = new Date() } = input
  const version = (prev?.version ?? 0) + 1
  if (version > MAX_RECORD_VERSION) throw new Error('A member list takes no more versions.')

  const { keyring, key } = nextKeyring(input)
  const clear = {
    format: FORMAT,
    kind: 'record' as const,
    libraryId: lib.libraryId,
    version,
    prev: prev ? versionHash(prev) : ZERO64,
    createdAt: now.toISOString(),
    signer: recordSigner(signer),
    primaryOwner: input.primaryOwner,
    approvingDevice: input.approvingDevice,
    ...(input.closed && { closed: true as const }),
    members: input.members,
    verified: boundaries(input),
    keyring,
  }
  const { nonce, ciphertext } = aeadEncrypt(
    canonicalBytes(input.private),
    canonicalBytes(clear),
    key,
  )
  const sealed = { nonce: b64(nonce), ciphertext: b64(ciphertext) }
  return {
    version: signValue({ ...clear, private: sealed }, signer.signPrivateKey),
    epochKeys: new Map([...input.epochKeys, [keyring.epoch, key]]),
  }
}

function recordSigner(signer: VersionSigner): RecordSigner {
  return signer.kind === 'device' ? { deviceId: signer.deviceId } : { personId: signer.personId }
}

/** For everybody who could write until now: what was read further than before, else what was pinned. */
function boundaries({ prev, members, seen }: NewVersion): Record<string, VerifiedBoundary> {
  const writers = new Set([...activeDeviceIds({ members }), ...(prev ? activeDeviceIds(prev) : [])])
  return Object.fromEntries(
    Array.from(writers, (deviceId) => {
      const pinned = (prev && boundaryOf(prev, deviceId)) ?? { seq: 0, hash: ZERO64 }
      const read = seen.get(deviceId)
      return [deviceId, read && read.seq > pinned.seq ? read : pinned]
    }),
  )
}

/** A new key whenever somebody who had a copy gets none; the old one is kept under it. */
function nextKeyring({ prev, members, epochKeys }: NewVersion): {
  keyring: Keyring
  key: Uint8Array
} {
  const recipients = keyringRecipients({ members })
  if (!prev) {
    const key = epochKeys.get(1) ?? newSymmetricKey()
    return { keyring: { epoch: 1, copies: sealAll(recipients, key), chain: [] }, key }
  }

  const { epoch, copies, chain } = prev.keyring
  const current = epochKeys.get(epoch)
  if (!current) throw new Error('The signer does not hold the current library key.')
  if (Object.keys(copies).every((id) => recipients.has(id))) {
    return { keyring: { epoch, copies: sealAll(recipients, current), chain }, key: current }
  }
  const key = newSymmetricKey()
  const { nonce, box } = secretboxSeal(current, key)
  const link = { epoch: epoch + 1, nonce: b64(nonce), wrappedPrevious: b64(box) }
  return {
    keyring: { epoch: epoch + 1, copies: sealAll(recipients, key), chain: [...chain, link] },
    key,
  }
}

function sealAll(recipients: Map<string, string>, key: Uint8Array): Record<string, string> {
  return Object.fromEntries(
    Array.from(recipients, ([id, boxPublicKey]) => [id, sealTo(key, fromB64(boxPublicKey))]),
  )
}
