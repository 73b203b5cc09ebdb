/** What a computer of a history does when it is told to. */

import { randomBytes } from 'node:crypto'
import { getDb } from '../../../src/main/storage/database.ts'
import { thisDeviceId } from '../../../src/main/storage/device.ts'
import { openTestLibrary } from '../../../src/main/storage/testLibrary.ts'
import { withoutSyncCapture, withTransaction } from '../../../src/main/storage/transactions.ts'
import { applyPayload } from '../../../src/main/sync/changes/apply.ts'
import { isInOtherLibrary, itemsOf } from '../../../src/main/sync/changes/collisions.ts'
import { orderForReaders } from '../../../src/main/sync/changes/outbox.ts'
import type { ChangeMeta } from '../../../src/main/sync/changes/payload.ts'
import { readPayload } from '../../../src/main/sync/changes/readPayload.ts'
import {
  lineTime,
  noteWritten,
  prepareChange,
  type WaitingChange,
} from '../../../src/main/sync/changes/writing.ts'
import { initSodium } from '../../../src/main/sync/format/crypto.ts'
import { setChance, shareTime } from '../../support/ownWorld.ts'
import { type Done, doWork, makeLibrary } from './work.ts'

export { libraryState, textsOf } from './state.ts'
export { makeLibrary }

/** A change as it travels, with what its signature and the member list say of it. */
export type Line = { deviceId: string; memberId: string; ts: string; payload: string }

type Pc = {
  memberId: string
  lastSeen: string
  /** By library, what is about items that lie in another one here. */
  heldUp: Map<string, Line[]>
}

let pc: Pc
const ends: (() => void)[] = []

/** Everything begins anew, in an empty library. */
export async function begin(memberId: string, teams: readonly string[], seed: number) {
  await initSodium()
  for (const end of ends.splice(0)) end()
  setChance(seed)
  openTestLibrary({ after: (end) => ends.push(end) })
  const db = getDb()
  shareTime(db)
  db.prepare('UPDATE this_device SET device_id = ?').run(randomBytes(16).toString('hex'))
  db.exec("UPDATE libraries SET location = 'folder'; DELETE FROM sync_outbox")
  for (const id of teams) {
    db.prepare(`
      INSERT INTO libraries (id, name, kind, location, role, ai_app_access, attachment_max_bytes,
        created_at, updated_at)
      VALUES (?, ?, 'team', 'folder', 'owner', 'off', 1000000, '', '')`).run(id, id)
  }
  pc = { memberId, lastSeen: '', heldUp: new Map() }
}

export function work(libraries: readonly string[], seed: number): Done {
  setChance(seed)
  return doWork(libraries, seed)
}

/** What waits, as lines for the others. */
export function write(libraryId: string): Line[] {
  const db = getDb()
  const deviceId = thisDeviceId(db)
  const writer = { deviceId, memberId: pc.memberId, approvedIn: 1, isApproving: false }
  const written: (WaitingChange & { ts: string })[] = []
  withTransaction(db, () => {
    for (const row of [...orderForReaders(db, libraryId)]) {
      const change = prepareChange(db, libraryId, row, writer)
      if (change === 'damaged') throw new Error(`Can't write ${row.kind} ${row.item_id}.`)
      db.prepare('DELETE FROM sync_outbox WHERE library_id = ? AND kind = ? AND item_id = ?').run(
        libraryId,
        row.kind,
        row.item_id,
      )
      if (change === 'done') continue
      pc.lastSeen = laterTime(pc.lastSeen)
      written.push({ ...change, ts: lineTime(db, change, pc.lastSeen) })
    }
    noteWritten(db, libraryId, writer, written)
  })
  const { memberId } = pc
  return written.map(({ ts, payload }) => ({
    deviceId,
    memberId,
    ts,
    payload: JSON.stringify(payload),
  }))
}

/** Now, or just after the last time that was written or seen. */
function laterTime(lastSeen: string): string {
  const now = new Date().toISOString()
  return now > lastSeen ? now : new Date(Date.parse(lastSeen) + 1).toISOString()
}

const HOUR_MS = 60 * 60 * 1000

/** Lines of others, those of one computer in their order. Gives what became of them. */
export function read(libraryId: string, lines: readonly Line[]): string[] {
  const db = getDb()
  const heldUp = pc.heldUp.getOrInsertComputed(libraryId, () => [])
  const results = withoutSyncCapture(db, () => lines.map((line) => apply(libraryId, line)))
  heldUp.push(...lines.filter((_line, index) => results[index] === 'collision'))
  const limit = new Date(Date.now() + HOUR_MS).toISOString()
  for (const { ts } of lines) {
    const [seen] = [ts, limit].sort()
    if (seen > pc.lastSeen) pc.lastSeen = seen
  }
  return results
}

/** What stood in the way of a change may have gone to another library since. */
export function readAgain(libraryId: string) {
  const db = getDb()
  const heldUp = pc.heldUp.get(libraryId) ?? []
  const isFree = ({ payload }: Line) =>
    !itemsOf(JSON.parse(payload)).some((item) => isInOtherLibrary(db, libraryId, item))
  pc.heldUp.set(
    libraryId,
    withoutSyncCapture(db, () =>
      heldUp.filter((line) => !isFree(line) || apply(libraryId, line) === 'collision'),
    ),
  )
}

function apply(libraryId: string, { deviceId, memberId, ts, payload }: Line): string {
  const change = readPayload(JSON.parse(payload), ts)
  if (!change) throw new Error(`Refused: ${payload}`)
  const self = pc.memberId
  const meta: ChangeMeta = {
    deviceId,
    memberId,
    ownMember: memberId === self,
    selfMemberId: self,
    approvedIn: 1,
    ts,
  }
  return applyPayload(getDb(), libraryId, change, meta)
}
