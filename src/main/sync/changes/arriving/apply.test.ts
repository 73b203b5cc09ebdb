import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import {
  createBlock,
  deleteBlock,
  getBlock,
  getBlockVersions,
  updateBlock,
} from '../../../library/blocks/blocks.ts'
import { createPrompt } from '../../../library/prompts/prompts.ts'
import { getDb } from '../../../storage/database.ts'
import { UNREADABLE } from '../../../storage/encryption.ts'
import { createLibrary } from '../../../storage/libraries.ts'
import { readClock } from '../../../storage/remembered/clocks.ts'
import { withoutSyncCapture } from '../../../storage/transactions.ts'
import { reportedAppVersions } from '../../store/appVersions.ts'
import { sentPcNames } from '../../store/pcNames.ts'
import { openTestSync } from '../../testHost.ts'
import { changeTime } from '../items/clocks.ts'
import { enqueueEverything, waitingRow } from '../items/outbox.ts'
import type { ChangePayload } from '../items/payload.ts'
import { capturePayload } from '../sending/capture.ts'
import { applyPayload } from './apply.ts'

/** A team library with a shared folder and one block that others may change. */
async function openShared(t: TestContext) {
  await openTestSync(t)
  const { id: library } = createLibrary({ name: 'Team' })
  const { id } = createBlock({ type: 'Role', name: 'a', content: 'first' }, library)
  const db = getDb()
  db.exec("UPDATE libraries SET location = 'folder'")
  const capture = () => capturePayload(db, library, 'block', id, 'upsert')
  const receive = (content: string, ts: string, deviceId = 'f'.repeat(32)) => {
    const payload = sent as ChangePayload
    const change = { ...payload, row: { ...payload.row, content } }
    const meta = { deviceId, memberId: 'dan', ownMember: false, selfMemberId: 'ana', ts }
    return withoutSyncCapture(db, () => applyPayload(db, library, change, meta))
  }
  const sent = capture()
  return { db, library, id, capture, receive, text: () => getBlock(id, library)?.content }
}

const later = (ms: number) => new Date(Date.now() + ms).toISOString()

test('the newest change counts in any order, and the words of the others are kept', async (t) => {
  const { library, id, receive, text } = await openShared(t)
  const [early, late] = [later(1000), later(2000)]
  assert.equal(receive('late', late), 'applied')
  assert.equal(receive('late', late), 'outranked', 'the same once more')
  assert.equal(receive('early', early), 'outranked')
  assert.equal(receive('same time', late, '0'.repeat(32)), 'outranked', 'by the smaller id')
  assert.equal(text(), 'late')
  const kept = getBlockVersions(id, library).map(({ content }) => content)
  assert.deepEqual(new Set(kept), new Set(['first', 'late', 'early', 'same time']))
})

test('what is only sent again isn’t changed by its sender', async (t) => {
  const { db, receive } = await openShared(t)
  const changedBy = () => db.prepare('SELECT updated_by AS id FROM blocks').get()?.id
  const before = changedBy()
  assert.equal(receive('first', later(1000)), 'applied')
  assert.equal(changedBy(), before)
  assert.equal(receive('second', later(2000)), 'applied')
  assert.notEqual(changedBy(), before)
})

test('a save that waits to be written is judged by its own time', async (t) => {
  const { db, library, id, receive, text } = await openShared(t)
  updateBlock(id, { content: 'mine' }, library)
  assert.equal(receive('older', later(-60_000)), 'outranked')
  assert.equal(text(), 'mine')
  assert.equal(readClock(db, library, 'block', id)?.rowHash, '', 'mine is sure to be sent')
  assert.equal(receive('newer', later(60_000)), 'applied')
  assert.equal(text(), 'newer')
  assert.equal(waitingRow(db, library, 'block', id), null)
})

test('an old copy that joins is sent with the time of its last change', async (t) => {
  const { db, library, id } = await openShared(t)
  db.prepare('UPDATE blocks SET created_at = ?1, updated_at = ?1 WHERE id = ?2').run(
    '2020-01-01T00:00:00.000Z',
    id,
  )
  db.exec('DELETE FROM sync_outbox')
  enqueueEverything(db, library)
  const row = waitingRow(db, library, 'block', id)!
  assert.equal(changeTime(db, row, null), '2020-01-01T00:00:00.000Z')
})

test('a damaged text isn’t sent, its deletion is, and a newer text replaces it', async (t) => {
  const { db, library, id, capture, receive, text } = await openShared(t)
  db.prepare("UPDATE blocks SET content = 'enc:v1:AAAA' WHERE id = ?").run(id)
  assert.equal(capture(), UNREADABLE)
  deleteBlock(id, library)
  assert.deepEqual((capture() as ChangePayload).row, {})
  assert.equal(receive('whole', later(60_000)), 'applied')
  assert.equal(text(), 'whole')
})

test('a reference that others would refuse isn’t sent', async (t) => {
  const { db, library } = await openShared(t)
  const saveMode = 'dynamic'
  const { id } = createPrompt({ name: 'p', description: '', tags: [], saveMode }, library)
  db.prepare('UPDATE prompts SET block_ids = ?').run('["a/b", {"blockId": "c"}, {}]')
  const payload = capturePayload(db, library, 'prompt', id, 'upsert') as ChangePayload
  assert.equal(payload.row.block_ids, '[{"blockId":"c"}]')
})

test('a computer tells its name and its version', async (t) => {
  const { db, library } = await openShared(t)
  const deviceId = 'd'.repeat(32)
  const meta = { deviceId, memberId: 'dan', ownMember: false, selfMemberId: 'ana', ts: later(0) }
  const row = { deviceName: 'Study', appVersion: '1.2.3' }
  applyPayload(
    db,
    library,
    { kind: 'ack', op: 'upsert', id: '1', row, via: 'app', aiAssist: null },
    meta,
  )
  assert.equal(sentPcNames(library).get(deviceId), 'Study')
  assert.equal(reportedAppVersions(library).get(deviceId)?.version, '1.2.3')
})
