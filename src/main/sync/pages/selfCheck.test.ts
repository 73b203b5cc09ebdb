import assert from 'node:assert/strict'
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { createFolder, getFolders } from '../../library/folders.ts'
import { SharedFolder } from '../folder/sharedFolder.ts'
import { pagePath } from '../format/layout.ts'
import { LocationError } from '../host.ts'
import { getSyncRow } from '../store/syncRow.ts'
import { folderChange, openTestFolder, TEAM } from './testFolder.ts'

test('own pages that are gone, cut or changed are put back', async (t) => {
  const { root, pc, sync, written } = await openTestFolder(t)
  createFolder({ name: 'a', parentId: null }, TEAM)
  await sync()
  const [{ page }] = written()
  const file = join(root, pagePath(pc.deviceId, page))
  const bytes = readFileSync(file)
  for (const spoil of [
    () => rmSync(file),
    () => writeFileSync(file, bytes.subarray(0, 400)),
    () => writeFileSync(file, ''),
    () => writeFileSync(file, '\n'.repeat(10_000)),
  ]) {
    spoil()
    assert.deepEqual(await sync(), [])
    assert.ok(readFileSync(file).equals(bytes))
  }
})

test('a page that the folder doesn’t take follows with the next pass', async (t) => {
  const { sync, written } = await openTestFolder(t)
  await sync()
  const { mock } = t.mock.method(SharedFolder.prototype, 'write', async () => {
    throw new LocationError('io', 'The disk is full.')
  })
  createFolder({ name: 'a', parentId: null }, TEAM)
  assert.deepEqual(await sync(), [])
  assert.deepEqual(await sync(), ['waiting-for-cloud'])
  assert.equal(written()[0].lines.length, 1)
  mock.restore()
  assert.deepEqual(await sync(), [])
  assert.equal(written()[0].lines.length, 2)
})

test('a computer whose keys are in use twice writes no more, but reads on', async (t) => {
  const { danPc, pc, otherPc, sync } = await openTestFolder(t)
  await sync()
  const copy = otherPc(pc)
  // Anybody can bring a line here that it wrote in another library.
  copy.add(folderChange('x', 'x'), { libraryId: 'another' })
  copy.send('2031-01-01-0001')
  assert.deepEqual(await sync(), [])

  copy.lines.length = 0
  copy.add(folderChange('x', 'x'))
  copy.send('2031-01-01-0002')
  danPc.add(folderChange('dan', 'dan'))
  danPc.send()
  createFolder({ name: 'a', parentId: null }, TEAM)
  assert.deepEqual(await sync(), ['clone'])
  assert.deepEqual([getSyncRow(TEAM)?.stopped, getSyncRow(TEAM)?.seq], ['clone', 1])
  assert.deepEqual(
    getFolders(TEAM)
      .map(({ name }) => name)
      .sort(),
    ['a', 'dan'],
  )
})
