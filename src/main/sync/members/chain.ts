/**
 * Which versions of the member list this computer follows, worked out from those it holds and
 * those in the folder. Every computer comes to the same chain without asking the others.
 *
 * One that follows a version which the others drop stays there until its person re-syncs. Only a
 * version of its own is given up at once, since it can be signed again on top of the winner. Where only
 * people can decide, whoever follows one side stays there, and everybody else follows none.
 */

import { compareCodeUnits } from '../../../shared/compareCodeUnits.ts'
import { isHex64 } from '../format/checks.ts'
import { ZERO64 } from '../format/layout.ts'
import type { LibraryContext } from '../format/libraryFile.ts'
import {
  type MemberListRecord,
  parseRecordFile,
  recordPath,
  versionHash,
} from '../format/records.ts'
import { inSlices } from '../slices.ts'
import type { IssueCode } from '../texts/issues.ts'
import { decideFork, newKeysComputer, sideOf } from './forks.ts'
import { approvingDeviceOf, findDevice, memberById } from './record.ts'
import { wellFormed } from './wellFormed.ts'

/** A record file that is new, or not as it was. */
export type RecordFile = {
  path: string
  /** Asked when its turn comes, since all of them may be larger than the memory; null: it can't be had. */
  read: () => Promise<Uint8Array | null>
  /** The version under it, where it was read before that had arrived. */
  waitsFor?: string | null
}

type ChainInput = {
  lib: LibraryContext
  /** This computer's id; null: nothing counts as signed here. */
  deviceId: string | null
  /** The person whose keys this computer holds. */
  personId?: string | null
  /** Whose kit was opened to come in: where only people can decide, this computer follows who knows it. */
  kitOf?: string | null
  /** The chain so far, from version 1. */
  held: readonly MemberListRecord[]
  /** What else passed the rules in earlier passes. */
  known?: Iterable<MemberListRecord>
  files: readonly RecordFile[]
  /** Hashes of records whose files lie there unchanged. */
  present?: Iterable<string>
}

export type ChainAdvance = {
  chain: MemberListRecord[]
  /** What is new at its end. */
  appended: MemberListRecord[]
  /** This computer's own version that lost against another one. */
  abandoned: MemberListRecord | null
  /** That one, and all that stood on it. */
  dropped: MemberListRecord[]
  /** Held records whose files have gone from the folder. */
  rePut: MemberListRecord[]
  /** Files that have the name of a held record and hold something else. */
  decoys: { path: string; record: MemberListRecord }[]
  /** Every record that has passed the rules, by hash. */
  seen: Map<string, MemberListRecord>
  notices: RecordNotice[]
  /** Files of records whose predecessor hasn't arrived, by path, with its hash. */
  waiting: Map<string, string>
  /**
   * The first held version that other computers drop, and whether this computer
   * is still a member after re-syncing; else it asks again. `newKeysOf` is the computer that has replaced
   * there the keys which this one holds: it may be a thief's.
   */
  stranded: { version: number; resync: boolean; newKeysOf?: string } | null
  /** Only people can decide which of several versions over the last one counts. */
  isDisputed: boolean
  /** Two versions were signed over the same one with this computer's key: a copy of it has signed, too. */
  isCopied: boolean
}

type RecordNotice = { code: IssueCode; key: string; detail: string | null }

/** Judging a thousand records takes a second or two, so others get their turn meanwhile. */
export async function advanceChain(input: ChainInput): Promise<ChainAdvance> {
  const notices = new Notices()
  const { sound, ...found } = await readFiles(input, notices)
  const tree = treeOf(sound)

  const chain = [...input.held]
  const settled = settleHeldForks(chain, tree, input, notices)
  const isDisputed = extendChain(chain, tree, input, notices) === 'people'
  const isCopied = tree.followers
    .values()
    .some((records) => records.filter((record) => isSignedHere(record, input.deviceId)).length > 1)
  return {
    chain,
    appended: chain.slice(input.held.length - settled.dropped.length),
    ...settled,
    ...found,
    isDisputed,
    isCopied,
    seen: tree.seen,
    notices: notices.list(),
  }
}

/** At most one for a code and key: the first. */
class Notices {
  readonly #noted = new Map<string, RecordNotice>()

  add(code: IssueCode, key: string, detail: string | null = null) {
    const id = `${code} ${key}`
    if (!this.#noted.has(id)) this.#noted.set(id, { code, key, detail })
  }

  list(): RecordNotice[] {
    return [...this.#noted.values()]
  }
}

type Records = Map<string, MemberListRecord>

/**
 * Compares the folder with the records held here, and judges what is new. Files have their version in
 * their names: in that order, each comes after the one that it stands on, and only sound ones are kept.
 */
async function readFiles(input: ChainInput, notices: Notices) {
  const own: Records = new Map()
  for (const record of [...input.held, ...(input.known ?? [])]) {
    const hash = versionHash(record)
    if (!own.has(hash)) own.set(hash, record)
  }
  const byPath = new Map(own.values().map((record) => [recordPath(record), record]))
  const found = new Set<string>()
  const sound: Records = new Map(own)
  const refused = new Set<string>()
  const waiting: ChainAdvance['waiting'] = new Map()
  const decoys: ChainAdvance['decoys'] = []

  const pause = inSlices()
  for (const { path, read, waitsFor } of input.files.toSorted(byPathOrder)) {
    if (waitsFor && !sound.has(waitsFor)) {
      waiting.set(path, waitsFor)
      continue
    }
    const bytes = await read()
    if (!bytes) continue
    await pause()
    const file = parseRecordFile(path, bytes)
    const real = byPath.get(path)
    if (file && own.has(file.hash)) {
      found.add(file.hash)
    } else if (real) {
      found.add(versionHash(real))
      decoys.push({ path, record: real })
      notices.add('record-decoy', path)
    } else if (!file) {
      notices.add('record-invalid', path, 'bytes don’t match the name')
    } else {
      const { hash, record } = file
      const previous = record.prev === ZERO64 ? null : sound.get(record.prev)
      if (previous === undefined && isHex64(record.prev) && !refused.has(record.prev)) {
        waiting.set(path, record.prev)
      } else if (previous !== undefined && isSound(previous, record, input.lib, notices)) {
        sound.set(hash, record)
      } else refused.add(hash)
    }
  }

  // Known only by now: some of the files may be there and can't be had.
  const present = found.union(new Set(input.present))
  const rePut = [...own].filter(([hash]) => !present.has(hash)).map(([, record]) => record)
  for (const record of rePut) {
    const isMine = isSignedHere(record, input.deviceId)
    notices.add(isMine ? 'record-own-missing' : 'record-missing', recordPath(record))
  }
  return { sound, decoys, rePut, waiting }
}

function byPathOrder(a: RecordFile, b: RecordFile): number {
  return compareCodeUnits(a.path, b.path)
}

function isSound(
  previous: MemberListRecord | null,
  record: MemberListRecord,
  lib: LibraryContext,
  notices: Notices,
): boolean {
  const verdict = wellFormed(previous, record, lib)
  if (verdict.ok) return true
  const code = verdict.unauthorisedSigner ? 'record-unauthorised' : 'record-invalid'
  notices.add(code, recordPath(record), verdict.reason)
  return false
}

type RecordTree = {
  seen: Records
  /** The records of `seen`, by the hash of the version that each follows. */
  followers: Map<string, MemberListRecord[]>
}

/** All that can be reached from the first version. */
function treeOf(sound: Records): RecordTree {
  const groups = Map.groupBy(sound, ([, { prev }]) => prev)
  const tree: RecordTree = { seen: new Map(), followers: new Map() }
  const reached = [ZERO64]
  // Grows while it is walked: a chain may be longer than any call stack.
  for (const previousHash of reached) {
    const followers = groups.get(previousHash) ?? []
    for (const [hash, record] of followers) {
      tree.seen.set(hash, record)
      reached.push(hash)
    }
    tree.followers.set(
      previousHash,
      followers.map(([, record]) => record),
    )
  }
  return tree
}

/** A version held here that the others drop is given up if it is this computer's own. */
function settleHeldForks(
  chain: MemberListRecord[],
  tree: RecordTree,
  { deviceId, personId = null }: ChainInput,
  notices: Notices,
): Pick<ChainAdvance, 'abandoned' | 'dropped' | 'stranded'> {
  let stranded: ChainAdvance['stranded'] = null
  for (const [index, record] of chain.entries()) {
    const competitors = followersOf(tree, record.prev).filter((other) => other !== record)
    if (competitors.length === 0) continue

    const previous = index === 0 ? null : chain[index - 1]
    const winner = previous && decideFork(previous, [record, ...competitors], tree.followers)
    if (winner === 'people') {
      // Who isn't in on the side that arrived first follows those who have let it in since.
      const isIn = deviceId === null || branchLists(tree, record, deviceId)
      const other = isIn ? null : lettingIn(previous!, competitors, tree, deviceId)
      if (!other) continue
      return { abandoned: null, dropped: chain.splice(index, chain.length, other), stranded }
    }
    const isDropped = winner !== null && winner !== record
    // Keys that the other side doesn't know may have been replaced there by a thief.
    const isOwn =
      isSignedHere(record, deviceId) ||
      (isDropped &&
        hasTakenRole(previous!, record, deviceId) &&
        isOwnersThere(tree, winner, personId))
    if (isDropped && isOwn) {
      const dropped = chain.splice(index, chain.length, winner)
      notices.add('record-abandoned', recordPath(record))
      return { abandoned: record, dropped, stranded }
    }
    if (isDropped && deviceId !== null && !stranded) {
      const resync = findDevice(previous!, deviceId) !== null || branchLists(tree, winner, deviceId)
      const newKeysOf = replacedBy(tree, winner, personId)
      stranded = { version: record.version, resync, ...(newKeysOf && { newKeysOf }) }
      if (!resync) notices.add('record-anchored', `version ${record.version}`)
    }
    for (const competitor of competitors) {
      notices.add('record-fork', recordPath(competitor), signerText(competitor))
    }
  }
  return { abandoned: null, dropped: [], stranded }
}

/** Took the approving role with the primary owner's kit, though it was in the library before. */
function hasTakenRole(
  previous: MemberListRecord,
  record: MemberListRecord,
  deviceId: string | null,
): boolean {
  if (deviceId === null || record.signer.personId === undefined) return false
  const wasIn = findDevice(previous, deviceId) !== null
  return wasIn && approvingDeviceOf(previous) !== deviceId && approvingDeviceOf(record) === deviceId
}

/** Whether a version, or one that stands on it, has these as the primary owner's keys. */
function isOwnersThere(
  tree: RecordTree,
  version: MemberListRecord,
  personId: string | null,
): boolean {
  return sideOf(version, tree.followers).ends.some(
    (end) => memberById(end, end.primaryOwner)!.identity.personId === personId,
  )
}

/** Where the primary owner's keys have come to last: whoever leaves a list tells the other one of them. */
function latestWithKeys(
  tree: RecordTree,
  versions: readonly MemberListRecord[],
  personId: string | null,
): MemberListRecord | undefined {
  const known = versions.flatMap((version) =>
    sideOf(version, tree.followers).ends.flatMap((end) => {
      const { identity } = memberById(end, end.primaryOwner)!
      if (identity.personId !== personId) return []
      let record = end
      while (record.version > identity.since) record = tree.seen.get(record.prev)!
      return { version, since: record.createdAt }
    }),
  )
  return known.sort((a, b) => compareCodeUnits(b.since, a.since))[0]?.version
}

/** The computer that has replaced these keys of the primary owner there. */
function replacedBy(
  tree: RecordTree,
  version: MemberListRecord,
  personId: string | null,
): string | undefined {
  const end = sideOf(version, tree.followers).ends.find((end) =>
    memberById(end, end.primaryOwner)!.formerIdentities.some((keys) => keys.personId === personId),
  )
  return end && newKeysComputer(end)?.deviceId
}

/** Follows the records that stand on the head, as far as they are clear, or until people have to choose. */
function extendChain(
  chain: MemberListRecord[],
  tree: RecordTree,
  input: ChainInput,
  notices: Notices,
): 'people' | undefined {
  for (;;) {
    const head = chain.at(-1) ?? null
    const candidates = followersOf(tree, head ? versionHash(head) : ZERO64)
    if (candidates.length === 0) return
    const next = head
      ? nextRecord(head, candidates, tree, input, notices)
      : firstRecord(candidates, tree, input.deviceId)
    if (next === 'people') return next
    if (!next) {
      notices.add('record-own-fork', `version ${chain.length + 1}`)
      return
    }
    chain.push(next)
  }
}

function firstRecord(
  candidates: MemberListRecord[],
  tree: RecordTree,
  deviceId: string | null,
): MemberListRecord | null {
  const listing = listingBranches(tree, candidates, deviceId)
  const left = listing.length === 1 ? listing : candidates
  return left.length === 1 ? left[0] : null
}

function nextRecord(
  head: MemberListRecord,
  candidates: MemberListRecord[],
  tree: RecordTree,
  { deviceId, kitOf = null }: ChainInput,
  notices: Notices,
): MemberListRecord | 'people' | null {
  const verdict = decideFork(head, candidates, tree.followers)
  if (verdict === 'people') {
    return (
      latestWithKeys(tree, candidates, kitOf) ??
      lettingIn(head, candidates, tree, deviceId) ??
      verdict
    )
  }
  const winner = verdict ?? lettingIn(head, candidates, tree, deviceId)
  for (const record of candidates) {
    if (record !== winner) notices.add('record-fork', recordPath(record))
  }
  return winner
}

/** A computer that isn't in yet follows those who let it in, unless the others have dropped them. */
function lettingIn(
  head: MemberListRecord,
  candidates: MemberListRecord[],
  tree: RecordTree,
  deviceId: string | null,
): MemberListRecord | null {
  if (deviceId === null || findDevice(head, deviceId)) return null
  const listing = listingBranches(tree, candidates, deviceId)
  const winner = listing.length > 0 ? decideFork(head, listing, tree.followers) : null
  return winner === 'people' ? null : winner
}

function listingBranches(
  tree: RecordTree,
  candidates: MemberListRecord[],
  deviceId: string | null,
): MemberListRecord[] {
  if (deviceId === null || candidates.length === 1) return candidates
  return candidates.filter((record) => branchLists(tree, record, deviceId))
}

/** Whether a version, or any that stands on it, lists a computer. */
function branchLists(tree: RecordTree, record: MemberListRecord, deviceId: string): boolean {
  const branch = [record]
  for (const version of branch) {
    if (findDevice(version, deviceId)) return true
    for (const follower of followersOf(tree, versionHash(version))) branch.push(follower)
  }
  return false
}

function followersOf(tree: RecordTree, hash: string): MemberListRecord[] {
  return tree.followers.get(hash) ?? []
}

function isSignedHere({ signer }: MemberListRecord, deviceId: string | null): boolean {
  return deviceId !== null && signer.deviceId === deviceId
}

function signerText({ signer }: MemberListRecord): string {
  return signer.deviceId === undefined ? `person ${signer.personId}` : `device ${signer.deviceId}`
}
