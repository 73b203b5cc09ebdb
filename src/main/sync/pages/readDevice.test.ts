import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createFolder, deleteFolder, getFolders } from '../../library/folders.ts'
import { getDb } from '../../storage/database.ts'
import { sHash } from '../format/pages.ts'
import { addMember, attachPc, newPc, newPerson } from '../members/testTeam.ts'
import { memory } from './pageIndex.ts'
import { folderChange, openTestFolder, TEAM } from './testFolder.ts'

const names = () =>
  getFolders(TEAM)
    .map(({ name }) => name)
    .sort()
    .join()

const rename = (name: string) => folderChange('folder', name)

test('lines are taken in their order, and wait where one is missing', async (t) => {
  const { danPc, sync } = await openTestFolder(t)
  const [a, b, c, d] = ['a', 'b', 'c', 'd'].map((name) => danPc.add(folderChange(name, name)))
  danPc.send('2031-01-01-0001', [a])
  danPc.send('2031-01-01-0003', [d])
  assert.deepEqual([await sync(), names()], [['gap'], 'a'])
  danPc.send('2031-01-01-0002', [b, c])
  assert.deepEqual([await sync(), names()], [[], 'a,b,c,d'])
})

test('pages that don’t fit into the memory are read again when their turn comes', async (t) => {
  const { danPc, sync } = await openTestFolder(t)
  t.mock.property(memory, 'maxBytes', 1)
  const lines = ['a', 'b', 'c', 'd'].map((name) => danPc.add(folderChange(name, name)))
  danPc.send('2031-01-01-0001', lines.slice(0, 2))
  danPc.send('2031-01-01-0002', lines.slice(2))
  assert.deepEqual([await sync(), names()], [[], 'a,b,c,d'])
})

test('a page that grows is read on from its end', async (t) => {
  const { danPc, sync } = await openTestFolder(t)
  danPc.add(folderChange('a', 'a'))
  const b = danPc.add(folderChange('b', 'b'), { record: '0'.repeat(64) })
  danPc.send()
  assert.deepEqual([await sync(), names()], [['gap', 'record-waiting'], 'a'])
  danPc.add(folderChange('c', 'c'))
  danPc.send()
  assert.deepEqual([await sync(), names()], [['gap', 'record-waiting'], 'a'])
  assert.equal(danPc.lines[1], b)
})

test('two copies of a computer are told apart by what the member list has pinned', async (t) => {
  const { danPc, otherPc, sign, sync } = await openTestFolder(t)
  const copy = otherPc(danPc.keys)
  danPc.add(rename('one'))
  danPc.send()
  await sync()
  copy.add(rename('copy of one'))
  copy.add(rename('copy of two'))
  copy.send('2031-01-01-0002')
  assert.deepEqual([await sync(), names()], [['fork'], 'one'])

  // From now on, the first line is the one that was read here.
  sign([{ type: 'rename', name: 'Pinned' }])
  danPc.add(rename('two'))
  danPc.send()
  assert.deepEqual([await sync(), names()], [[], 'two'])
})

test('of a computer that was lost, lines that never came are passed over', async (t) => {
  const { danPc, dan, lib, otherPc, sign, sync } = await openTestFolder(t)
  const lost = otherPc(newPc())
  sign([attachPc(lib, dan, lost.keys)])
  const lines = ['a', 'b', 'c', 'd'].map((name) => lost.add(folderChange(name, name)))
  lost.send('2031-01-01-0001', [lines[0], lines[3]])
  assert.deepEqual([await sync(), names()], [['gap'], 'a'])

  const { deviceId } = lost.keys
  sign([{ type: 'revoke-device', deviceId }])
  sign([{ type: 'abandon-gap', deviceId, through: 3 }])
  danPc.add(rename('dan'))
  danPc.send()
  // The last line was written before the computer was revoked, but nobody had read it by then.
  assert.deepEqual([await sync(), names()], [[], 'a,dan'])
})

test('what a role doesn’t allow is applied once it does', async (t) => {
  const { danPc, dan, sign, sync } = await openTestFolder(t)
  const { memberId } = dan
  sign([{ type: 'set-role', memberId, role: 'reader' }])
  danPc.add(rename('by a reader'))
  danPc.send()
  assert.deepEqual([await sync(), names()], [['not-allowed'], ''])
  // Signed by somebody who hadn't read the line, and so hasn't pinned it under the old role.
  sign([{ type: 'set-role', memberId, role: 'editor' }], new Map())
  await sync()
  assert.equal(names(), 'by a reader')
})

test('a change of an item that is in another library here waits until it isn’t', async (t) => {
  const { danPc, sync } = await openTestFolder(t)
  const { id } = createFolder({ name: 'mine', parentId: null })
  danPc.add(folderChange(id, 'moved'))
  danPc.send()
  assert.deepEqual([await sync(), names()], [['id-collision'], ''])
  assert.deepEqual([await sync(), names()], [['id-collision'], ''])
  deleteFolder(id)
  assert.deepEqual([await sync(), names()], [[], 'moved'])
})

test('such a change also waits for the lines up to its pin', async (t) => {
  const { danPc, sign, sync } = await openTestFolder(t)
  const { id } = createFolder({ name: 'mine', parentId: null })
  const moved = danPc.add(folderChange(id, 'moved'))
  const { h, s } = danPc.add(folderChange('b', 'b'))
  danPc.send('2031-01-01-0001', [moved])
  await sync()
  sign([{ type: 'rename', name: 'Pinned' }], new Map([[h.deviceId, { seq: 2, hash: sHash(s) }]]))
  deleteFolder(id)
  await sync()
  danPc.send()
  assert.deepEqual([await sync(), names()], [[], 'b,moved'])
})

test('a change that can’t be applied holds up what follows it, and nothing before it', async (t) => {
  const { danPc, lib, otherPc, sign, sync } = await openTestFolder(t)
  t.mock.method(console, 'warn', () => {})
  const eva = newPerson()
  sign([addMember(lib, eva, 'editor')])
  const evaPc = otherPc(eva.pcs[0])
  getDb().exec(`CREATE TRIGGER refuse BEFORE INSERT ON folders WHEN NEW.name = 'bad'
    BEGIN SELECT RAISE(ABORT, 'refused'); END`)
  for (const name of ['a', 'bad', 'c']) danPc.add(folderChange(name, name))
  evaPc.add(folderChange('e', 'e'))
  for (const pc of [danPc, evaPc]) pc.send()
  assert.deepEqual([await sync(), names()], [[], 'a,e'])
  assert.deepEqual([await sync(), names()], [['stuck'], 'a,e'])
  getDb().exec('DROP TRIGGER refuse')
  assert.deepEqual([await sync(), names()], [[], 'a,bad,c,e'])
})
