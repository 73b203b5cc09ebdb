/**
 * Brings this computer's member list up to date with the shared folder, and the folder's files with
 * what is known here.
 */

import { getDb } from '../../storage/database.ts'
import { withTransaction } from '../../storage/transactions.ts'
import { headOf, myActiveEntry, patchRow } from '../folder/context.ts'
import { noteOversized, readCapped, writeToFolder } from '../folder/files.ts'
import { mayMissVersion, type PassContext, type PassNotes } from '../folder/passContext.ts'
import { stopAsCopy } from '../folder/stopAsCopy.ts'
import { limits, RECORD_DIR, RECORD_FILE_RE } from '../format/layout.ts'
import {
  type MemberListRecord,
  recordFileBytes,
  recordPath,
  versionHash,
} from '../format/records.ts'
import type { ListedFile } from '../host.ts'
import { advanceChain, type ChainAdvance, type RecordFile } from '../members/chain.ts'
import { openEpochKeys } from '../members/epochKeys.ts'
import type { MemberListOp } from '../members/operations.ts'
import { decryptPrivate, displayNameOf } from '../members/privatePart.ts'
import { memberById } from '../members/record.ts'
import { cachedTags, cacheTag } from '../pages/others/pageTags.ts'
import { clearIssue, clearIssuesExcept, listIssues, raiseIssue } from '../store/issues.ts'
import { heldPersonId } from '../store/personKeys.ts'
import { forgetLostChanges, loadSeenRecords, lostChanges, saveChain } from '../store/records.ts'
import type { IssueCode } from '../texts/issues.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { SyncError } from '../texts/syncError.ts'
import { actOnHead } from './actOnHead.ts'
import { checkLibraryFile, repairLibraryFile } from './checkLibraryFile.ts'
import { noteDispute } from './disputes.ts'
import { forgetWhatWasRead } from './forget.ts'
import { pcsOf } from './listNotices.ts'
import { signOps } from './signOps.ts'

const NOTICE_MESSAGES: Partial<Record<IssueCode, string>> = {
  'record-invalid': SYNC_MESSAGES.recordInvalid,
  'record-unauthorised': SYNC_MESSAGES.recordUnauthorised,
  'record-fork': SYNC_MESSAGES.recordFork,
  'record-own-fork': SYNC_MESSAGES.recordOwnFork,
  'record-abandoned': SYNC_MESSAGES.recordAbandoned,
  'record-anchored': SYNC_MESSAGES.recordAnchored,
  'record-missing': SYNC_MESSAGES.recordMissing,
  'record-own-missing': SYNC_MESSAGES.recordMissing,
  'record-decoy': SYNC_MESSAGES.recordDecoy,
}

/** A library that was deleted, or a folder that now holds another one, is told by the notes alone. */
export async function syncRecords(ctx: PassContext, notes: PassNotes) {
  const { libraryId, location, lib, device } = ctx
  const listed = (await location!.list(`${RECORD_DIR}/`)).filter(({ path }) =>
    RECORD_FILE_RE.test(path),
  )
  const known = loadSeenRecords(libraryId)
  const heldAt = new Map(known.values().map((record) => [recordPath(record), record]))
  const holdsRecords = listed.some(({ path }) => heldAt.has(path))
  const libraryFile = await checkLibraryFile(ctx, notes, holdsRecords)
  if (libraryFile === 'of another library') {
    notes.isOtherLibrary = true
    return
  }
  if (libraryFile === 'missing' && listed.length === 0) {
    const message = SYNC_MESSAGES.folderEmptied({ library: ctx.library.name })
    raiseIssue(libraryId, 'folder-emptied', 'folder', message)
  }

  const { files, present, oversized, read } = changedFiles(ctx, notes, listed, heldAt)
  const before = headOf(ctx)
  const advance = await advanceChain({
    lib,
    deviceId: device.deviceId,
    personId: heldPersonId(),
    kitOf: ctx.kitOf,
    held: ctx.chain,
    known: known.values(),
    files,
    present,
  })
  const head = advance.chain.at(-1)
  if (head?.closed) {
    ctx.chain = advance.chain
    notes.deletedBy = primaryOwnerName(ctx, advance.chain, head)
    return
  }
  await repairLibraryFile(ctx, libraryFile)
  await repairRecords(ctx, advance, oversized)
  noteAdvance(ctx, advance)
  clearOldNotices(libraryId, advance, {
    listed: new Set(listed.map(({ path }) => path)),
    read,
    oversized,
  })
  const isNew = advance.appended.length + advance.dropped.length > 0
  withTransaction(getDb(), () => {
    rememberTags(libraryId, read, advance)
    if (advance.abandoned) noteAbandoned(ctx)
    if (!isNew && advance.seen.size === known.size) return
    saveChain(libraryId, advance.chain, advance.seen.values())
  })
  ctx.chain = advance.chain
  ctx.isDisputed = advance.isDisputed
  await actOnHead(ctx, before)
  noteDispute(ctx)
  if (advance.isCopied && ctx.row.stopped === null) stopAsCopy(ctx)
  const { reemit, stopped } = ctx.row
  // A copied computer does so once it has keys of its own, and is in with them.
  const isCopy = stopped === 'clone' || (stopped === 'rejoin' && !myActiveEntry(ctx))
  if (reemit === 2 && ctx.writable && !isCopy && !mayMissVersion(notes)) await startAgain(ctx)
}

/** Stands in the tag of a file that nothing leads to yet, before the hash of what it follows. */
const FOLLOWS = ' follows '

/** Only files that are new, or have changed since they were settled, are read. */
function changedFiles(
  ctx: PassContext,
  notes: PassNotes,
  listed: readonly ListedFile[],
  heldAt: ReadonlyMap<string, MemberListRecord>,
) {
  const { libraryId, location } = ctx
  const tags = cachedTags(libraryId, `${RECORD_DIR}/`)
  const files: RecordFile[] = []
  /** The held records whose files are there, by hash. */
  const present: string[] = []
  const oversized: MemberListRecord[] = []
  /** The tags of those that were read. */
  const read = new Map<string, string>()
  for (const { path, tag } of listed) {
    const held = heldAt.get(path)
    const [settledTag, waitsFor = null] = tags.get(path)?.split(FOLLOWS) ?? []
    if (settledTag === tag && waitsFor === null) {
      if (held) present.push(versionHash(held))
      continue
    }
    files.push({
      path,
      waitsFor: settledTag === tag ? waitsFor : null,
      async read() {
        const bytes = await readCapped(location!, path, limits.recordBytes)
        if (bytes === 'too-large') {
          if (held) oversized.push(held)
          else noteOversized(libraryId, path)
          return null
        }
        clearIssue(libraryId, 'oversized', path)
        if (bytes === 'not-available') notes.notAvailable.add(path)
        // It is there, though it can't be read now.
        if (bytes === 'not-available' && held) present.push(versionHash(held))
        if (typeof bytes === 'string') return null
        read.set(path, tag)
        return bytes
      },
    })
  }
  return { files, present, oversized, read }
}

async function repairRecords(
  ctx: PassContext,
  { rePut, decoys }: ChainAdvance,
  oversized: readonly MemberListRecord[],
) {
  const posing = new Set([...decoys.map(({ record }) => record), ...oversized])
  for (const record of rePut) {
    if (posing.has(record)) continue
    await writeToFolder(ctx, recordPath(record), recordFileBytes(record), 'create')
  }
  for (const record of posing) {
    await writeToFolder(ctx, recordPath(record), recordFileBytes(record), 'replace')
  }
  for (const record of oversized) {
    raiseIssue(ctx.libraryId, 'record-decoy', recordPath(record), SYNC_MESSAGES.recordDecoy)
  }
}

function noteAdvance(ctx: PassContext, advance: ChainAdvance) {
  const { libraryId, library } = ctx
  for (const { code, key, detail } of advance.notices) {
    // The approving role isn't taken a second time.
    const isRole = code === 'record-abandoned' && advance.abandoned?.signer.personId !== undefined
    const message = isRole ? SYNC_MESSAGES.recordAbandonedDropped : NOTICE_MESSAGES[code]!
    raiseIssue(libraryId, code, key, message, detail)
  }
  const ownForks = advance.notices.filter(({ code }) => code === 'record-own-fork')
  clearIssuesExcept(libraryId, 'record-own-fork', new Set(ownForks.map(({ key }) => key)))
  if (advance.waiting.size > 0) {
    raiseIssue(libraryId, 'record-waiting', 'record', SYNC_MESSAGES.waitingForRecord)
  } else clearIssue(libraryId, 'record-waiting', 'record')
  if (advance.stranded) {
    const { newKeysOf } = advance.stranded
    const pc = newKeysOf && pcsOf(ctx).label(newKeysOf)
    const message = pc
      ? SYNC_MESSAGES.strandedByNewKeys({ pc, library: library.name })
      : SYNC_MESSAGES.stranded({ library: library.name })
    raiseIssue(libraryId, 'stranded', 'this-device', message, pc ? 'new-keys' : null)
  } else clearIssue(libraryId, 'stranded')
}

/** A file that is there, as it should be, is no problem any more; nor is a wrong one that has gone. */
function clearOldNotices(
  libraryId: string,
  { notices }: ChainAdvance,
  {
    listed,
    read,
    oversized,
  }: {
    listed: ReadonlySet<string>
    read: ReadonlyMap<string, string>
    oversized: readonly MemberListRecord[]
  },
) {
  const keysOf = (code: IssueCode) =>
    notices.filter((notice) => notice.code === code).map(({ key }) => key)
  for (const code of ['record-missing', 'record-own-missing'] as const) {
    clearIssuesExcept(libraryId, code, new Set(keysOf(code)))
  }
  const decoys = [...keysOf('record-decoy'), ...oversized.map(recordPath)]
  clearIssuesExcept(libraryId, 'record-decoy', new Set(decoys))
  for (const code of ['record-invalid', 'record-unauthorised'] as const) {
    const known = listIssues(libraryId).filter((issue) => issue.code === code)
    const unread = known.filter(({ key }) => listed.has(key) && !read.has(key))
    const keep = [...keysOf(code), ...unread.map(({ key }) => key)]
    if (known.length > 0) clearIssuesExcept(libraryId, code, new Set(keep))
  }
}

/** No pass reads a file again that hasn't changed, but for one that has got its place since. */
function rememberTags(
  libraryId: string,
  read: ReadonlyMap<string, string>,
  { waiting, decoys }: ChainAdvance,
) {
  const posing = new Set(decoys.map(({ path }) => path))
  for (const [path, tag] of read) {
    const follows = waiting.get(path)
    if (posing.has(path)) continue
    cacheTag(libraryId, path, follows === undefined ? tag : `${tag}${FOLLOWS}${follows}`)
  }
}

/**
 * This computer's own version has lost against another one. What follows from that is remembered with
 * the new chain, since the folder or the program may fail before all of it is done.
 */
export function noteAbandoned(ctx: PassContext) {
  if (ctx.row.reemit !== 2) forgetLostChanges(ctx.libraryId)
  patchRow(ctx, { reemit: 2 })
}

/** What was changed in the list is changed again on top, and what was written under it sent again. */
async function startAgain(ctx: PassContext) {
  const { libraryId } = ctx
  const lost = lostChanges(libraryId)
  for (const [index, { record, ops }] of lost.entries()) {
    const later = lost.slice(index + 1).flatMap(({ ops }) => ops)
    const current = ops.filter((op) => !hasNewerKeys(ctx, op, record, later))
    try {
      await signOps(ctx, current)
    } catch (error) {
      if (!(error instanceof SyncError)) throw error
      const message = SYNC_MESSAGES.recordAbandonedDropped
      raiseIssue(libraryId, 'record-abandoned', recordPath(record), message)
    }
    forgetLostChanges(libraryId, record)
  }
  withTransaction(getDb(), () => {
    forgetWhatWasRead(getDb(), libraryId, { keepChain: true })
    patchRow(ctx, { reemit: 1 })
  })
}

/** Whoever has replaced their keys once more since would be left with a kit that opens nothing. */
function hasNewerKeys(
  { chain }: PassContext,
  op: MemberListOp,
  { createdAt }: MemberListRecord,
  later: readonly MemberListOp[],
): boolean {
  if (op.type !== 'reset-identity') return false
  const since = memberById(chain.at(-1)!, op.memberId)?.identity.since
  return (
    (since !== undefined && chain[since - 1].createdAt > createdAt) ||
    later.some((next) => next.type === 'reset-identity' && next.memberId === op.memberId)
  )
}

/** As far as any version that can be opened here tells it. */
function primaryOwnerName(
  ctx: PassContext,
  chain: readonly MemberListRecord[],
  closing: MemberListRecord,
): string {
  const opened = openEpochKeys(closing, ctx.device.deviceId, ctx.device) ?? []
  const keys = new Map([...ctx.keys, ...opened])
  for (const record of chain.toReversed()) {
    const key = keys.get(record.keyring.epoch)
    const name = displayNameOf(key ? decryptPrivate(record, key) : null, closing.primaryOwner)
    if (name) return name
  }
  return 'The primary owner'
}
