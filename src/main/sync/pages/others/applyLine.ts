/** Another computer's line: what it says, whether its author may, and what becomes of it here. */

import { getDb } from '../../../storage/database.ts'
import { getLibrary } from '../../../storage/libraries.ts'
import { writeInSteps } from '../../../storage/longTransaction.ts'
import { isFarAhead } from '../../../storage/remembered/recall.ts'
import {
  onCommit,
  type Steps,
  stepsWithoutSyncCapture,
  withoutSyncCapture,
} from '../../../storage/transactions.ts'
import { tellWriteListeners } from '../../../storage/writeRules.ts'
import { applyPayload } from '../../changes/arriving/apply.ts'
import { attachmentBytes, authorizedOp, readPayload } from '../../changes/arriving/readPayload.ts'
import type { Applied, ChangePayload } from '../../changes/items/payload.ts'
import type { PassContext } from '../../folder/passContext.ts'
import { limits } from '../../format/layout.ts'
import { type ChangeLine, decodeChange } from '../../format/pages.ts'
import { authorize, authorRole, roleAllows, type Verdict } from '../../members/authority.ts'
import { isLongWorkStopped, SLICE_MS } from '../../slices.ts'
import { raiseIssue } from '../../store/issues.ts'
import { SYNC_MESSAGES } from '../../texts/messages.ts'
import type { Author, ListView } from './listView.ts'
import { tallyResult } from './tally.ts'

/** "closed": no key here opens it. "refused": only a newer version can read it. */
type Unreadable = 'closed' | 'refused' | 'too large'

/** The signature was checked before. */
export function readLine(
  { keys }: PassContext,
  line: ChangeLine,
  maxBytes?: number,
): ChangePayload | Unreadable {
  const key = keys.get(line.h.epoch)
  const decoded = key ? decodeChange(line, key, maxBytes) : ({ error: 'decrypt' } as const)
  if (decoded.error === 'too-large') return 'too large'
  if (decoded.error) return decoded.error === 'decrypt' ? 'closed' : 'refused'
  return readPayload(decoded.payload, line.h.ts) ?? 'refused'
}

/** What may be applied of a line, or why nothing may. "too early": its time is far ahead. */
export type LineSaid =
  ChangePayload | Exclude<Unreadable, 'too large'> | Exclude<Verdict, 'ok'> | 'too early'

/**
 * What a line says, if its author may say that. Rights come first: of whoever has none, nothing is
 * unpacked, and of whoever may only leave marks, no more than a mark takes.
 */
export function readAllowed(ctx: PassContext, view: ListView, line: ChangeLine): LineSaid {
  const { deviceId, seq, ts } = line.h
  const role = authorRole(ctx.chain, deviceId, seq)
  if (role === null) return 'cut off'
  if (isFarAhead(ts, ctx.now())) return 'too early'

  const mayEdit = roleAllows(role, 'upsert')
  const payload = readLine(ctx, line, mayEdit ? limits.payloadBytes : limits.markBytes)
  if (payload === 'too large') return mayEdit ? 'refused' : 'not allowed'
  if (typeof payload === 'string') return payload
  const op = authorizedOp(payload)
  const change = { deviceId, seq, op, attachmentBytes: attachmentBytes(payload) }
  const verdict = authorize(ctx.chain, change, view.attachmentLimit)
  return verdict === 'ok' ? payload : verdict
}

/** Runs in `applySlice`. */
export function applyLine(
  { libraryId }: PassContext,
  { me }: ListView,
  author: Author,
  line: ChangeLine,
  payload: ChangePayload,
): Applied {
  const { memberId } = author.member
  const selfMemberId = me.member.memberId
  const result = applyPayload(getDb(), libraryId, payload, {
    deviceId: line.h.deviceId,
    memberId,
    ownMember: memberId === selfMemberId,
    selfMemberId,
    approvedIn: author.device.approvedIn,
    ts: line.h.ts,
  })
  onCommit(() => tallyResult(libraryId, result))
  if (result === 'applied' && payload.kind !== 'ack') tellWriteListeners(libraryId)
  if (result === 'rejected') noteRejected(libraryId, author)
  return result
}

export function noteRejected(libraryId: string, { device: { deviceId }, name }: Author) {
  raiseIssue(libraryId, 'rejected', deviceId, SYNC_MESSAGES.rejected({ name }))
}

const MAX_STEPS = 1000
/** Where a commit takes long, fewer of them are made. */
const LONGEST_SLICE_MS = 50
let lastCommitMs = 0

/**
 * The same for thousands of steps, with one commit in the place of dozens. Null when others had so much
 * to save meanwhile that nothing came of it. `begin` comes before the first step of each try.
 */
export async function applyLongSlice(
  { libraryId }: PassContext,
  begin: () => void,
  step: () => boolean,
): Promise<boolean | null> {
  function* steps(): Steps<boolean> {
    if (!getLibrary(libraryId)) return false
    begin()
    let isMore = true
    for (let steps = 0; isMore && steps < MAX_STEPS && !isLongWorkStopped(); steps++) {
      isMore = step()
      yield
    }
    return isMore
  }
  const done = await writeInSteps((db) => stepsWithoutSyncCapture(db, steps()))
  return done ? done.result : null
}

/**
 * One transaction of steps, of which nothing flows back to the others. Ends with a step that gives
 * false, or when others should get their turn; tells whether there may be more to do.
 */
export function applySlice(
  { libraryId }: PassContext,
  step: () => boolean,
  maxSteps = MAX_STEPS,
): boolean {
  // Taken off this computer meanwhile, it would come back by half.
  if (!getLibrary(libraryId)) return false
  const sliceMs = Math.min(Math.max(lastCommitMs, SLICE_MS), LONGEST_SLICE_MS)
  const end = performance.now() + sliceMs
  let isMore = true
  let commitBegan = 0
  withoutSyncCapture(getDb(), () => {
    for (let steps = 0; isMore && steps < maxSteps; steps++) {
      isMore = step()
      if (performance.now() > end) break
    }
    commitBegan = performance.now()
  })
  lastCommitMs = performance.now() - commitBegan
  return isMore
}
