import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  createBlock,
  getBlock,
  getBlockVersions,
  updateBlock,
} from '../../../library/blocks/blocks.ts'
import { createExpectedOutput } from '../../../library/expectedOutputs.ts'
import { dismissIssue } from '../../flows/folders.ts'
import { takeLeftOut } from '../../flows/takeLeftOut.ts'
import { pagePath } from '../../format/layout.ts'
import { LocationError } from '../../host.ts'
import { addMember, newPerson } from '../../members/testTeam.ts'
import { listIssues } from '../../store/issues.ts'
import { memory } from '../others/pageIndex.ts'
import { folderChange, onRead, openTestFolder, TEAM } from '../testFolder.ts'

test('words that a colleague had passed on before they heard of the removal are named once they go', async (t) => {
  const { danPc, dan, lib, otherPc, sign, sync, written } = await openTestFolder(t)
  const eva = newPerson()
  const evaPc = otherPc(eva.pcs[0])
  sign([addMember(lib, eva, 'editor')])
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'first' }, TEAM)
  await sync()
  const { ts: others, payload } = written()
    .flatMap(({ lines }) => lines)
    .at(-1)!
  const [late, after] = [1, 2].map((ms) => new Date(Date.parse(others) + ms).toISOString())
  const dans = { ...payload, row: { ...payload.row, content: 'Dan’s' } }
  const told = async () => [(await sync()).includes('left-out'), getBlock(id, TEAM)?.content]

  danPc.add({ ...dans, changedAt: { others, text: late }, changedFrom: { text: others } })
  evaPc.add({ ...dans, changedAt: { others, text: late }, changedFrom: {} })
  sign([{ type: 'remove-member', memberId: dan.memberId }], new Map())
  danPc.send()
  evaPc.send()
  assert.deepEqual(await told(), [false, 'Dan’s'])

  // By now, her computer has heard of it.
  evaPc.add({ ...payload, changedAt: { others, text: after }, changedFrom: { text: late } })
  evaPc.send()
  assert.deepEqual(await told(), [true, 'first'])
})

test('the last words of who was removed go into the history where somebody has gone on in the item', async (t) => {
  const { danPc, dan, sign, sync, written } = await openTestFolder(t)
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'first' }, TEAM)
  await sync()
  const { payload } = written()
    .flatMap(({ lines }) => lines)
    .at(-1)!
  danPc.add({ ...payload, row: { ...payload.row, content: 'Dan’s' } })
  sign([{ type: 'remove-member', memberId: dan.memberId }], new Map())
  danPc.send()
  await sync()
  updateBlock(id, { content: 'hello' }, TEAM)
  assert.ok((await sync()).includes('left-out'))
  const { key, detail } = listIssues(TEAM).find(({ code }) => code === 'left-out')!
  await takeLeftOut(TEAM, key, detail!)
  assert.equal(getBlock(id, TEAM)!.content, 'hello')
  const texts = getBlockVersions(id, TEAM).map(({ content }) => content)
  assert.deepEqual(texts.sort(), ['Dan’s', 'first', 'hello'])
  assert.ok(!(await sync()).includes('left-out'))
})

for (const [words, isMissed] of [
  ['never here', false],
  ['first', true],
] as const) {
  test(`who begins to approve is ${isMissed ? '' : 'not '}asked about an old removal: "${words}"`, async (t) => {
    let days = 0
    const later = () => new Date(Date.now() + days * 24 * 60 * 60 * 1000)
    const { danPc, dan, sign, sync, written } = await openTestFolder(t, later)
    const { id } = createBlock({ type: 'Role', name: 'b', content: 'first' }, TEAM)
    updateBlock(id, { content: 'second' }, TEAM)
    await sync()
    const { payload } = written()
      .flatMap(({ lines }) => lines)
      .at(-1)!
    const isTold = async () => (await sync()).includes('left-out')
    const rewrite = (content: string) => {
      danPc.add({ ...payload, row: { ...payload.row, content } })
      danPc.send()
    }
    rewrite(words)
    sign([{ type: 'remove-member', memberId: dan.memberId }], new Map())
    days = 31
    assert.equal(await isTold(), isMissed)
    updateBlock(id, { tags: ['a'] }, TEAM)
    assert.equal(await isTold(), isMissed)
    rewrite('arrives only now')
    assert.equal(await isTold(), true)
  })
}

test('of very much that came after a removal, a little at a time is named', async (t) => {
  const { danPc, dan, sign, sync, written } = await openTestFolder(t)
  createBlock({ type: 'Role', name: 'b', content: 'first' }, TEAM)
  await sync()
  const { payload } = written()
    .flatMap(({ lines }) => lines)
    .at(-1)!
  sign([{ type: 'remove-member', memberId: dan.memberId }], new Map())
  const names = ['one', 'two', 'three']
  for (const name of names) {
    // Packed, it is small.
    const row = { ...payload.row, name, content: 'x'.repeat(100_000) }
    danPc.add({ ...payload, id: name, row })
  }
  danPc.send()
  t.mock.property(memory, 'maxBytes', 150_000)
  await sync()
  const leftOut = () => listIssues(TEAM).find(({ code }) => code === 'left-out')
  const named = () => names.filter((name) => leftOut()?.message.includes(name))
  assert.deepEqual(named(), ['one', 'two'])
  await takeLeftOut(TEAM, leftOut()!.key, leftOut()!.detail!)
  assert.deepEqual(named(), ['three'])
})

test('whoever takes in what the cloud has yet to bring is told to wait', async (t) => {
  const { danPc, dan, sign, sync } = await openTestFolder(t)
  sign([{ type: 'remove-member', memberId: dan.memberId }], new Map())
  danPc.add(folderChange('new', 'Dan’s'))
  danPc.send()
  await sync()
  const { key, detail } = listIssues(TEAM).find(({ code }) => code === 'left-out')!
  onRead(t, pagePath(key, '9031-01-01-0001'), async () => {
    throw new LocationError('not-available', '')
  })
  await assert.rejects(takeLeftOut(TEAM, key, detail!), { code: 'WAITING_FOR_CLOUD' })
  assert.ok((await sync()).includes('left-out'))
})

test('who leaves them out in the middle of a look isn’t asked again', async (t) => {
  const { danPc, dan, sign, sync } = await openTestFolder(t)
  sign([{ type: 'remove-member', memberId: dan.memberId }], new Map())
  const add = (id: string) => {
    danPc.add(folderChange(id, id))
    danPc.send()
  }
  add('one')
  await sync()
  add('two')
  const path = pagePath(danPc.keys.deviceId, '9031-01-01-0001')
  let reads = 0
  onRead(t, path, async () => {
    // First, it is read like any other.
    if (++reads === 2) dismissIssue(TEAM, 'left-out', danPc.keys.deviceId)
    return danPc.page('9031-01-01-0001', danPc.lines)
  })
  assert.ok(!(await sync()).includes('left-out'))
  assert.ok(!(await sync()).includes('left-out'))
})

test('whoever only sent an output again before they were removed has changed nothing', async (t) => {
  const { danPc, dan, sign, sync, written } = await openTestFolder(t)
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'first' }, TEAM)
  const attachment = { filename: 'a', mimeType: 'text/plain', dataBase64: 'aGk=' }
  createExpectedOutput('block', id, { content: 'Good', aiTool: '', aiModel: '', attachment }, TEAM)
  await sync()
  const { payload } = written()
    .flatMap(({ lines }) => lines)
    .at(-1)!
  assert.equal(payload.kind, 'expectedOutput')
  danPc.add(payload)
  sign([{ type: 'remove-member', memberId: dan.memberId }], new Map())
  danPc.send()
  assert.ok(!(await sync()).includes('left-out'))
  danPc.add({ ...payload, row: { ...payload.row, content: 'Better' } })
  danPc.send()
  assert.ok((await sync()).includes('left-out'))
})
