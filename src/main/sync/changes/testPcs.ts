/** Computers that hand their changes over without a folder between them, for tests. */

import { randomBytes } from 'node:crypto'
import { setDataFolder } from '../../dataFolder.ts'
import { createBlock } from '../../library/blocks/blocks.ts'
import { createFolder } from '../../library/folders.ts'
import { createPrompt } from '../../library/prompts/prompts.ts'
import { closeDb, getDb } from '../../storage/database.ts'
import { thisDeviceId } from '../../storage/device.ts'
import { type Ending, openTestLibrary } from '../../storage/testLibrary.ts'
import { withoutSyncCapture, withTransaction } from '../../storage/transactions.ts'
import { initSodium } from '../format/crypto.ts'
import { bindDeviceId } from '../store/deviceId.ts'
import { applyPayload } from './arriving/apply.ts'
import { readPayload } from './arriving/readPayload.ts'
import { changeTime } from './items/clocks.ts'
import { orderForReaders } from './items/outbox.ts'
import type { Applied } from './items/payload.ts'
import { noteWritten, prepareChange, type WaitingChange } from './sending/writing.ts'

/**
 * The next computer, in place of the one before: its personal library and the team's are empty, and
 * both have a shared folder. What it gives turns back to this computer.
 */
export async function openTestPc(t: Ending, teams: readonly string[] = ['team']) {
  await initSodium()
  closeDb()
  const folder = openTestLibrary(t)
  const db = getDb()
  bindDeviceId(db, { deviceId: randomBytes(16).toString('hex') })
  db.exec("UPDATE libraries SET location = 'folder'; DELETE FROM sync_outbox")
  for (const id of teams) {
    db.prepare(`
      INSERT INTO libraries (id, name, kind, location, role, ai_app_access, attachment_max_bytes,
        created_at, updated_at)
      VALUES (?, ?, 'team', 'folder', 'owner', 'off', 1000000, '', '')`).run(id, id)
  }
  return () => {
    closeDb()
    setDataFolder(folder)
  }
}

/** A change as it travels, with what its signature and the member list say of it. */
export type Line = {
  deviceId: string
  memberId: string
  /** The version of the member list that let the computer in. */
  approvedIn?: number
  ts: string
  payload: string
}

/** What waits here, as lines for the others: as if each had just been made at a time that `nextTime` gives. */
export function writeLines(
  libraryId: string,
  memberId: string,
  nextTime?: () => string,
  approvedIn = 1,
): Line[] {
  const db = getDb()
  const deviceId = thisDeviceId(db)
  const writer = { deviceId, memberId, approvedIn, isApproving: false }
  const written: (WaitingChange & { ts: string })[] = []
  withTransaction(db, () => {
    for (const row of [...orderForReaders(db, libraryId)]) {
      const madeAt = nextTime?.()
      const change = prepareChange(db, libraryId, row, writer)
      if (change === 'damaged') throw new Error(`Can't write ${row.kind} ${row.item_id}.`)
      db.prepare('DELETE FROM sync_outbox WHERE library_id = ? AND kind = ? AND item_id = ?').run(
        libraryId,
        row.kind,
        row.item_id,
      )
      if (change === 'done') continue
      const now = madeAt ? new Date(madeAt) : new Date()
      const ts = changeTime(db, { ...row, created_at: madeAt ?? row.created_at }, change.clock, now)
      const { changedAt = {}, changedFrom = {} } = change.payload
      if (madeAt) for (const part of Object.keys(changedFrom)) changedAt[part] = ts
      written.push({ ...change, ts })
    }
    noteWritten(db, libraryId, writer, written)
  })
  return written.map(({ ts, payload }) => ({
    deviceId,
    memberId,
    ts,
    payload: JSON.stringify(payload),
  }))
}

/** `selfMemberId` is whose computer this is. */
export function takeLine(
  libraryId: string,
  { deviceId, memberId, approvedIn = 1, ts, payload }: Line,
  selfMemberId: string,
): Applied {
  const change = readPayload(JSON.parse(payload), ts)
  if (!change) throw new Error(`Refused: ${payload}`)
  const ownMember = memberId === selfMemberId
  const meta = { deviceId, memberId, ownMember, selfMemberId, approvedIn, ts }
  return withoutSyncCapture(getDb(), () => applyPayload(getDb(), libraryId, change, meta))
}

const HOUR_MS = 60 * 60 * 1000

export function inHours(hours: number): string {
  return new Date(Date.now() + hours * HOUR_MS).toISOString()
}

/** What Ana's computer has to say, from that time on. */
export function write(libraryId: string, ts = inHours(0)): Line[] {
  let next = Date.parse(ts)
  return writeLines(libraryId, 'ana', () => new Date(next++).toISOString())
}

/** On Ana's computer. */
export function take(libraryId: string, lines: readonly Line[]): Applied[] {
  return lines.map((line) => takeLine(libraryId, line, 'ana'))
}

/** The same change once more, as Dan makes it. */
export function byDan(line: Line, ts: string, row: object, id?: string): Line {
  const change = JSON.parse(line.payload)
  // Nothing tells when its parts were changed: all of it is as new as the line.
  const { changedAt: _at, changedFrom: _from, ...all } = change
  const payload = JSON.stringify({ ...all, id: id ?? change.id, row: { ...change.row, ...row } })
  return { ...line, deviceId: 'd'.repeat(32), memberId: 'dan', ts, payload }
}

/** A folder, a block, a Skill and a file of it, as they travel. */
export function exampleRows(): Map<string, object> {
  createFolder({ name: 'a', parentId: null }, 'team')
  createBlock({ type: 'Role', name: 'b', content: '' }, 'team')
  const skill = { name: 's', saveMode: 'static', kind: 'skill' } as const
  createPrompt({ ...skill, description: '', tags: [], files: [{ path: 'a.md', text: '' }] }, 'team')
  const changes = write('team').map(({ payload }) => JSON.parse(payload))
  return new Map(changes.map(({ kind, row }) => [kind, row]))
}

/** Every order in which these can come. */
export function orders<Item>(items: readonly Item[]): Item[][] {
  if (items.length === 0) return [[]]
  return items.flatMap((item, at) =>
    orders(items.toSpliced(at, 1)).map((others) => [item, ...others]),
  )
}
