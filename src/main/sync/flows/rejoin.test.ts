/*
 * Checks that a computer which can't go on under its old keys says so, and is a full member again
 * after rejoinWithNewKeys. The tests reach that state by losing the key file, by having other keys
 * put in its place, and by going back to a backup of the data folder. Each sets the recovery kit
 * aside first, since rejoining depends on it.
 */
import assert from 'node:assert/strict'
import { cpSync, existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { dataFolder, setDataFolder } from '../../dataFolder.ts'
import { createBlock, deleteBlock, getBlocks, updateBlock } from '../../library/blocks/blocks.ts'
import { createFolder } from '../../library/folders.ts'
import { closeDb, getDb } from '../../storage/database.ts'
import { getSyncStatus } from '../answers/syncStatus.ts'
import { waitingCount } from '../changes/items/outbox.ts'
import { syncLibrary } from '../pass.ts'
import {
  discardDeviceKeys,
  ensureDeviceId,
  heldDeviceId,
  replaceLostDeviceKeys,
} from '../store/deviceKeys.ts'
import { takePendingKit } from '../store/pendingKit.ts'
import { loadChain } from '../store/records.ts'
import { rejoinWithNewKeys } from './rejoin.ts'
import { openTestFolders } from './testLibraries.ts'

for (const what of ['missing', 'damaged'] as const) {
  test(`a computer whose key file is ${what} says so, and joins again`, async (t) => {
    const { share } = await openTestFolders(t)
    const { id } = await share('A')
    const kit = takePendingKit()!
    const old = heldDeviceId()!
    discardDeviceKeys()
    const path = join(dataFolder(), 'device-keys.enc')
    if (what === 'damaged') writeFileSync(path, 'x')

    // Made while there are no keys to send it with; the waiting count of 0 further down shows that
    // rejoining delivers it.
    createFolder({ name: 'offline', parentId: null }, id)
    const standing = await syncLibrary(id)
    assert.deepEqual([standing!.state, standing!.member], ['attention', false])
    assert.deepEqual(
      standing!.issues.map(({ code }) => code),
      ['keys-lost'],
    )
    // What needs no more than an id makes no keys, and nothing else does behind the person's back.
    assert.equal(ensureDeviceId(getDb()), old)
    await assert.rejects(share('B'), { code: 'KEYS_LOST' })
    // The refused share has neither made a missing key file nor removed the damaged one.
    assert.equal(existsSync(path), what === 'damaged')

    await assert.rejects(rejoinWithNewKeys(), { code: 'KIT_NEEDED' })
    await rejoinWithNewKeys(kit)
    const { state, approving, issues } = getSyncStatus(id)
    assert.deepEqual([state, approving, issues], ['synced', true, []])
    assert.equal(waitingCount(getDb(), id), 0)
    const [{ devices }] = loadChain(id).at(-1)!.members
    // `revokedIn` holds the number of the version that revoked a computer: version 2 took the old
    // id off, and null marks the new one as active.
    assert.deepEqual(
      devices.map(({ deviceId, revokedIn }) => [deviceId, revokedIn]),
      [
        [old, 2],
        [heldDeviceId(), null],
      ],
    )
  })
}

test('a computer whose lost keys an earlier version replaced by others joins again, too', async (t) => {
  const { share } = await openTestFolders(t)
  const { id } = await share('A')
  const kit = takePendingKit()!
  discardDeviceKeys()
  // Now there are keys, but their id isn't in the member list, so the computer still counts as no
  // member and needs the kit.
  replaceLostDeviceKeys(getDb())
  const { state, member, issues } = (await syncLibrary(id))!
  assert.deepEqual([state, member, issues[0].code], ['attention', false, 'keys-lost'])
  await assert.rejects(rejoinWithNewKeys(), { code: 'KIT_NEEDED' })
  await rejoinWithNewKeys(kit)
  const joined = getSyncStatus(id)
  assert.deepEqual([joined.state, joined.approving, joined.issues], ['synced', true, []])
})

test('an approving computer that goes back to a backup has what it did since', async (t) => {
  const { share, newFolder } = await openTestFolders(t)
  const { id } = await share('A')
  const kit = takePendingKit()!
  const newBlock = (name: string) => createBlock({ type: 'Role', name, content: 'old' }, id).id
  const [rewritten, renamed, deleted] = ['rewritten', 'renamed', 'deleted'].map(newBlock)
  await syncLibrary(id)
  // Closed before copying, so that no open database is writing to the files while they are copied.
  closeDb()
  const backup = newFolder('backup')
  cpSync(dataFolder(), backup, { recursive: true })

  // These changes come after the backup, so once it is in use, the folder is the one place to get
  // them from.
  updateBlock(rewritten, { content: 'new' }, id)
  updateBlock(renamed, { name: 'by its new name', tags: ['tagged'] }, id)
  deleteBlock(deleted, id)
  newBlock('new')
  await syncLibrary(id)
  closeDb()
  setDataFolder(backup)
  const { issues } = (await syncLibrary(id))!
  assert.deepEqual(
    issues.map(({ code }) => code),
    ['clone'],
  )

  await rejoinWithNewKeys(kit)
  // Each change returns by itself: the renamed block has its new name and tag but keeps the
  // content 'old', and the deleted one stays away.
  assert.deepEqual(
    getBlocks([id])
      .map(({ name, content, tags }) => [name, content, ...tags])
      .sort(),
    [
      ['by its new name', 'old', 'tagged'],
      ['new', 'old'],
      ['rewritten', 'new'],
    ],
  )
  assert.deepEqual(getSyncStatus(id).issues, [])
})
