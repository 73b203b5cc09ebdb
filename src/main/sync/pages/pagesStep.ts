/** The part of a pass that moves changes: this computer's into the folder, the others' out of it. */

import { getDb } from '../../storage/database.ts'
import { isPersonalLibrary } from '../../storage/libraries.ts'
import { finishPreferences } from '../changes/arriving/preferences.ts'
import { waitingCount } from '../changes/items/outbox.ts'
import type { ChangePayload } from '../changes/items/payload.ts'
import { followReturned } from '../changes/moved/returned.ts'
import { splitInUnsynced, splitMovedEdits } from '../changes/moved/splitting.ts'
import { mergeImportedCopies } from '../changes/twice/importedCopies.ts'
import { makeRoom } from '../changes/twice/ownIds.ts'
import { mergePackCopies } from '../changes/twice/packCopies.ts'
import { headOf, myEntry, patchRow } from '../folder/context.ts'
import { unexpectedPaths } from '../folder/otherLibraries.ts'
import type { PassContext, PassNotes, PassStep } from '../folder/passContext.ts'
import { PAGE_FILE_RE, RECORD_FILE_RE } from '../format/layout.ts'
import { utcDay } from '../format/pages.ts'
import type { ListedFile } from '../host.ts'
import { activeDeviceIds, deviceIsActive } from '../members/record.ts'
import { clearIssue, clearIssuesExcept, listIssues, raiseIssue } from '../store/issues.ts'
import { lostComputers } from '../store/lostComputers.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { dropLateChanges } from './lostRights/lateChanges.ts'
import { tellLeftOut } from './lostRights/leftOut.ts'
import { keepInBoth } from './lostRights/movedByRemoved.ts'
import { bringBackMoved } from './lostRights/movedHome.ts'
import { requeueRefused } from './lostRights/requeueRefused.ts'
import { unsharedItems } from './lostRights/unshared.ts'
import { takeMissed } from './others/catchUp.ts'
import { authorOf, type ListView, listView } from './others/listView.ts'
import { cachedTags } from './others/pageTags.ts'
import { readDevice } from './others/readDevice.ts'
import { appliedState } from './others/readState.ts'
import { itemsInTheWay } from './others/refusedLines.ts'
import { acknowledge, noteVersionStanding } from './own/acks.ts'
import { queueFirstChanges } from './own/firstChanges.ts'
import { reemitOffBranch } from './own/reemitOffBranch.ts'
import { selfCheck } from './own/selfCheck.ts'
import { sendForDeparted } from './own/sendForDeparted.ts'
import { takeBackLines } from './own/takeBackLines.ts'
import { writeOutbox } from './own/writeOutbox.ts'
import { noteSameNames } from './sameNames.ts'

const DAY_MS = 24 * 60 * 60 * 1000

export const pagesStep: PassStep = async (ctx, notes) => {
  if (!ctx.location || !headOf(ctx)) return
  const tags = cachedTags(ctx.libraryId)
  const files = await ctx.location.list('', needsNoLook(ctx.now(), tags))
  noteUnexpectedFiles(ctx, files)
  const me = myEntry(ctx)
  // Under new keys, a computer that was removed isn't on the list.
  if (!me) return ctx.row.stopped === 'removed' ? noteCutOff(ctx) : undefined
  if (!deviceIsActive(me.member, me.device)) return noteCutOff(ctx)

  const view = listView(ctx, me)
  const isNew = ctx.row.seq === 0
  const hasOwnLines = await takeBackLines(ctx, view, files, notes)
  const mayWrite = hasOwnLines && (await selfCheck(ctx, files, tags, notes))
  // While the folder can't be written to, changes wait in the outbox.
  const canWrite = mayWrite && ctx.writable
  const isPersonal = isPersonalLibrary(ctx.libraryId)
  // Copies of what lies in the folder from the same pack never leave this computer: one that has taken
  // its own lines back knows enough, any other reads first.
  if (isPersonal && isNew && ctx.row.seq > 0) mergePackCopies(getDb())
  const isAlone = activeDeviceIds(view.head).length === 1
  const isJoining = isPersonal && !isAlone && ctx.row.seq === 0 && !ctx.row.stopped
  if (canWrite) {
    const missed = await queueFirstChanges(ctx, view)
    acknowledge(ctx)
    requeueRefused(ctx)
    if (!isJoining) await writeOutbox(ctx, me, notes)
    if (missed.length > 0) {
      const isMissed = (payload: ChangePayload) => missed.some((isWanted) => isWanted(payload))
      await takeMissed(ctx, view, files, isMissed)
    }
    if (ctx.row.stopped === 'rejoin') patchRow(ctx, { stopped: null })
  } else if (me.member.role !== 'reader') {
    // A reader's stars may wait for good.
    notes.hasMoreToSend = waitingCount(getDb(), ctx.libraryId) > 0
  }
  // Readers may have a folder that they can't write to.
  if (mayWrite) await bringBackMoved(ctx, view, files)
  if (mayWrite) await dropLateChanges(ctx, view, files)
  await readOthers(ctx, view, files, tags, notes)
  if (
    notes.notAvailable.size === 0 &&
    (await makeRoom(ctx.libraryId, itemsInTheWay(ctx.libraryId)))
  ) {
    await readOthers(ctx, view, files, cachedTags(ctx.libraryId), notes)
  }
  if (await keepInBoth(ctx, view)) {
    await readOthers(ctx, view, files, cachedTags(ctx.libraryId), notes)
  }
  if (isPersonal && notes.notAvailable.size === 0) {
    mergePackCopies(getDb())
    await mergeImportedCopies()
  }
  await tellLeftOut(ctx, view, files)
  finishPreferences()
  followReturned(getDb(), ctx.libraryId)
  splitInUnsynced(getDb())
  if (canWrite) {
    splitMovedEdits(getDb(), ctx.libraryId)
    await reemitOffBranch(ctx)
    sendForDeparted(ctx, view, files)
    // What was changed here while the others were read.
    await writeOutbox(ctx, me, notes)
  }
  noteSameNames(ctx)
  noteVersionStanding(ctx, view)
  noteKeyPickup(ctx, view)
}

/**
 * Nobody writes any more to a page of a past day. Once it was found in order, only damage can change it.
 * And the member list's files have been looked at a moment ago, in the first half of this pass.
 */
function needsNoLook(now: Date, tags: ReadonlyMap<string, string>) {
  const yesterday = utcDay(new Date(now.getTime() - DAY_MS))
  return ({ path, tag }: ListedFile) => {
    if (RECORD_FILE_RE.test(path)) return true
    const page = tags.get(path) === tag && PAGE_FILE_RE.exec(path)?.[2]
    return typeof page === 'string' && page < yesterday
  }
}

async function readOthers(
  ctx: PassContext,
  view: ListView,
  files: readonly ListedFile[],
  tags: ReadonlyMap<string, string>,
  notes: PassNotes,
) {
  const { libraryId, device } = ctx
  const pages = files.filter(({ path }) => PAGE_FILE_RE.test(path))
  let hasUnknown = false
  const isOwners = (deviceId: string) =>
    authorOf(view, deviceId)?.member.memberId === view.head.primaryOwner
  // In a new folder, the owner has sent everything again: its authors are heard first.
  const byDevice = [...Map.groupBy(pages, ({ path }) => path.split('/')[1])].sort(
    ([a], [b]) => Number(isOwners(a)) - Number(isOwners(b)),
  )
  for (const [deviceId, ofDevice] of byDevice) {
    if (deviceId === device.deviceId) continue
    const author = authorOf(view, deviceId)
    const changed = ofDevice.filter(({ path, tag }) => tags.get(path) !== tag)
    if (author) await readDevice(ctx, view, author, changed, notes)
    else hasUnknown = true
  }
  clearIssuesOfGoneFiles(libraryId, new Set(files.map(({ path }) => path)))
  if (hasUnknown) raiseIssue(libraryId, 'unknown-signer', 'folder', SYNC_MESSAGES.unknownSigner)
  else clearIssue(libraryId, 'unknown-signer')
}

function noteUnexpectedFiles({ libraryId }: PassContext, files: readonly ListedFile[]) {
  const names = unexpectedPaths(files.map(({ path }) => path))
  if (names.length === 0) return clearIssue(libraryId, 'unexpected-files')
  raiseIssue(libraryId, 'unexpected-files', 'folder', SYNC_MESSAGES.unexpectedFiles({ names }))
}

/** This computer was removed. What it still had to tell stays here. */
function noteCutOff({ libraryId, library }: PassContext) {
  // Whatever its last role there didn't allow is among it.
  clearIssue(libraryId, 'not-shared')
  const names = unsharedItems(libraryId).map(({ name }) => name)
  if (names.length === 0) return clearIssue(libraryId, 'cut-off')
  const message =
    library.kind === 'personal'
      ? SYNC_MESSAGES.cutOffPersonal({ names })
      : SYNC_MESSAGES.cutOffOwn({ names, library: library.name })
  raiseIssue(libraryId, 'cut-off', 'this-device', message)
}

function clearIssuesOfGoneFiles(libraryId: string, paths: ReadonlySet<string>) {
  for (const { code, key } of listIssues(libraryId)) {
    const isAboutFile = code === 'oversized' || (code === 'altered' && key.startsWith('pages/'))
    if (isAboutFile && !paths.has(key.split('#')[0])) clearIssue(libraryId, code, key)
  }
}

/** The primary owner sees who can't read yet what is written since somebody lost access. */
function noteKeyPickup({ libraryId, device }: PassContext, { head, isPrimary, pcs }: ListView) {
  const { epoch } = head.keyring
  // Nobody should wait for a lost one: it has to go.
  const lost = lostComputers()
  const isLate = (id: string) =>
    id !== device.deviceId && !lost.has(id) && appliedState(libraryId, id).maxEpoch < epoch
  const late = isPrimary && epoch > 1 ? activeDeviceIds(head).filter(isLate) : []
  clearIssuesExcept(libraryId, 'key-pickup', new Set(late.length > 0 ? [String(epoch)] : []))
  if (late.length === 0) return
  const devices = late.map(pcs.label).join(', ')
  const message = SYNC_MESSAGES.removalFollowUpKey({ devices })
  raiseIssue(libraryId, 'key-pickup', String(epoch), message)
}
