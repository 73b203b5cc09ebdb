/*
 * Plays out a theft that splits one library's history in two, and checks what each computer makes
 * of it once both halves share a folder. playTheft builds the halves and takes the thief's deeds
 * as a callback. The tests then walk from computer to computer: openTestFolders makes a new one
 * current, turnBack returns to an earlier one, and the sync calls act on whichever is current, so
 * the order of these switches matters.
 */
import assert from 'node:assert/strict'
import { cpSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { approvalCode } from '../../../shared/approvalCode.ts'
import { createBlock, getBlocks } from '../../library/blocks/blocks.ts'
import { removeLibraryFromThisPc } from '../../library/removeLibrary.ts'
import { updateProfile } from '../../storage/identity.ts'
import { getLibrary } from '../../storage/libraries.ts'
import { getSyncStatus } from '../answers/syncStatus.ts'
import { bringTogether } from '../folder/testCopies.ts'
import { syncLibrary } from '../pass.ts'
import { heldDeviceId } from '../store/deviceKeys.ts'
import { lostComputers } from '../store/lostComputers.ts'
import { heldPersonId } from '../store/personKeys.ts'
import { chooseFolderAgain, dismissIssue, resyncLibrary } from './folders.ts'
import { inviteLine } from './invite.ts'
import { joinLibrary } from './join.ts'
import { makeNewRecoveryKit, takeApprovingRoleWithKit } from './kits.ts'
import { deleteForEveryone } from './leave.ts'
import { chooseList, listsToChoose } from './lists.ts'
import { revokeDevices, updateRecord } from './memberActions.ts'
import { approveRequest } from './requests.ts'
import { restoreFromRecoveryKit } from './restore.ts'
import { openTestFolders } from './testLibraries.ts'

/**
 * Ana's laptop is stolen, and opened where no cloud reaches it. Meanwhile she removes it on her desk, which
 * approves, and replaces her keys. Bob's computer is off. In the end all files are in one folder.
 */
async function playTheft(t: TestContext, thief: (theft: { id: string; desk: string }) => unknown) {
  const laptop = await openTestFolders(t)
  updateProfile({ displayName: 'Ana' })
  const { id, root } = await laptop.share('Band')
  const invite = inviteLine(id)
  const laptopId = heldDeviceId()!
  const kit = await makeNewRecoveryKit()

  const office = await openTestFolders(t)
  await restoreFromRecoveryKit({ location: root, kit })
  const known = [heldDeviceId()!]
  const desk = await openTestFolders(t)
  await restoreFromRecoveryKit({ location: root, kit })
  const deskId = heldDeviceId()!
  const bob = await openTestFolders(t)
  await joinLibrary({ location: root, invite, alreadyMember: false })
  const bobId = heldDeviceId()!
  desk.turnBack()
  await syncLibrary(id)
  await approveRequest(id, bobId, { displayName: 'Bob', role: 'editor' })
  // Both take in the list with Bob on it before the histories part. The laptop comes last because
  // the next steps run on it.
  for (const pc of [bob, laptop]) {
    pc.turnBack()
    await syncLibrary(id)
  }

  const away = laptop.newFolder('away')
  // The copy stands for being out of reach: what the laptop signs from here on goes to `away`, and
  // the desk, still on `root`, sees none of it.
  cpSync(root, away, { recursive: true })
  await chooseFolderAgain(id, away)
  // Deleting a library or revoking a computer needs the approving role, which the desk holds by
  // now, so the laptop takes it with a kit.
  await takeApprovingRoleWithKit(id, await makeNewRecoveryKit())
  await thief({ id, desk: deskId })

  desk.turnBack()
  await revokeDevices(id, [laptopId], { known })
  const newKit = await makeNewRecoveryKit({ newIdentity: true })
  bringTogether(away, root)
  return { id, root, away, desk, bob, office, laptopId, deskId, newKit }
}

const codes = async (id: string) => (await syncLibrary(id))!.issues.map(({ code }) => code)

// Neither deed takes the desk off the list. That sets them apart from the last test, where each
// side revokes the other and people have to choose.
for (const [what, thief] of [
  ['deletes the library', ({ id }) => deleteForEveryone(id)],
  ['replaces the keys', () => makeNewRecoveryKit({ newIdentity: true })],
] as const satisfies [string, (theft: { id: string; desk: string }) => unknown][]) {
  test(`a stolen computer that comes back late changes nothing: it ${what}`, async (t) => {
    const { id, root, bob, newKit } = await playTheft(t, thief)
    await syncLibrary(id)
    assert.equal(getSyncStatus(id).approving, true)
    bob.turnBack()
    assert.ok(!(await codes(id)).includes('two-lists'))
    createBlock({ type: 'Task', name: 'by Bob', content: 'x' }, id)
    await syncLibrary(id)
    await openTestFolders(t)
    assert.equal((await restoreFromRecoveryKit({ location: root, kit: newKit })).approved, true)
    assert.deepEqual(
      getBlocks([id]).map(({ name }) => name),
      ['by Bob'],
    )
  })
}

test('who has taken a library off on a thief’s word needs no day to come back', async (t) => {
  const { id, root, away, bob } = await playTheft(t, (theft) => deleteForEveryone(theft.id))
  bob.turnBack()
  const invite = inviteLine(id)
  // At first, only the deletion has arrived there.
  await chooseFolderAgain(id, away).catch(() => {})
  assert.equal(getLibrary(id), null)
  // Without the pages, the folder no longer holds what Bob's computer wrote there, and the pass
  // after joining has to report 'clone'.
  rmSync(join(root, 'pages'), { recursive: true })
  await joinLibrary({ location: root, invite, alreadyMember: true })
  assert.ok((await codes(id)).includes('clone'))
})

test('where each side has removed the other, people choose, and can choose again', async (t) => {
  const theft = await playTheft(t, async ({ id, desk }) => {
    await revokeDevices(id, [desk])
    await makeNewRecoveryKit({ newIdentity: true })
  })
  const { id, root, desk, bob, office, deskId, laptopId, newKit } = theft
  const followed = () => listsToChoose(id).find(({ isFollowed }) => isFollowed)?.id
  // Tells the lists apart by whom they removed: an entry in `removed` begins with the first four
  // characters of that computer's approval code.
  const listThatRemoved = (deviceId: string) =>
    listsToChoose(id).find(({ removed }) =>
      removed.some((pc) => pc.startsWith(approvalCode(deviceId).slice(0, 4))),
    )!.id

  // Who has signed one stays there, and goes on.
  assert.ok((await codes(id)).includes('two-lists'))
  const [owners, thiefs] = [listThatRemoved(laptopId), listThatRemoved(deskId)]
  assert.equal(followed(), owners)
  // The rename adds a version to the owner's list, yet `owners` still finds it below: a side's id
  // is the hash of its first version after the split, which later versions don't change.
  await updateRecord(id, { name: 'Choir' })
  createBlock({ type: 'Task', name: 'by Ana', content: 'x' }, id)
  // This list is followed already, so chooseList notes the choice and leaves the chain and what
  // was read as they are.
  await chooseList(id, owners)
  assert.ok(!(await codes(id)).includes('two-lists'))

  // Who was off follows none, and neither sends nor signs.
  bob.turnBack()
  createBlock({ type: 'Task', name: 'by Bob', content: 'x' }, id)
  // Counted while Bob's block waits to be sent, so the same number after the pass shows that no
  // file was added.
  const files = readdirSync(root, { recursive: true }).length
  const told = (await syncLibrary(id))!.issues.find(({ code }) => code === 'two-lists')
  assert.match(told!.message, /Ask Ana in person .* this computer sends nothing\.$/)
  assert.equal(readdirSync(root, { recursive: true }).length, files)
  await assert.rejects(makeNewRecoveryKit({ newIdentity: true }), { code: 'CHOOSE_LIST' })
  assert.equal(followed(), undefined)

  // He believes the thief first.
  await chooseList(id, thiefs)
  assert.deepEqual([followed(), getLibrary(id)!.name], [thiefs, 'Band'])
  assert.equal(getSyncStatus(id).state, 'synced')
  // Changing sides cuts the chain back to the last shared version, adds the chosen side's first
  // version and forgets what was read, so the folder is read again.
  await chooseList(id, owners)
  assert.deepEqual([followed(), getLibrary(id)!.name], [owners, 'Choir'])
  const names = () =>
    getBlocks([id])
      .map(({ name }) => name)
      .sort()
  // Bob's block was written before he chose and synced under the thief's list, so it has to
  // survive the change of sides.
  assert.deepEqual(names(), ['by Ana', 'by Bob'])
  desk.turnBack()
  await syncLibrary(id)
  assert.deepEqual(names(), ['by Ana', 'by Bob'])

  // What came with the thief's list goes with it: keys, and whose computers are lost.
  office.turnBack()
  await syncLibrary(id)
  for (const [list, lost] of [
    [thiefs, deskId],
    [owners, laptopId],
  ]) {
    await chooseList(id, list)
    // One computer each time, not two: on leaving a list, forgetWordOf drops those that it revoked
    // after the split, so the desk is no longer lost once the owner's list counts.
    assert.deepEqual([...lostComputers()], [lost])
    assert.notEqual(heldPersonId(), newKit.file.personId)
  }
  // Both came in by the kit that the thief has, too: only she can say that the new one is hers.
  assert.ok((await codes(id)).includes('new-kit-elsewhere'))
  // Dismissing the issue with this person's id is her word that the kit is hers, and the next pass
  // takes up its keys.
  dismissIssue(id, 'new-kit-elsewhere', newKit.file.personId)
  await syncLibrary(id)
  assert.equal(heldPersonId(), newKit.file.personId)

  // Her kit finds her list, and a re-sync asks again.
  await openTestFolders(t)
  assert.equal((await restoreFromRecoveryKit({ location: root, kit: newKit })).approved, true)
  assert.deepEqual([names(), await codes(id)], [['by Ana', 'by Bob'], []])
  bob.turnBack()
  await resyncLibrary(id)
  assert.ok((await codes(id)).includes('two-lists'))
  assert.equal(followed(), undefined)

  // So does coming back, for who was in before there were two.
  const invite = inviteLine(id)
  await removeLibraryFromThisPc(id)
  await joinLibrary({ location: root, invite, alreadyMember: true })
  await chooseList(id, owners)
  // The choice ends 'two-lists' but leaves 'list-chosen' as the one issue.
  assert.deepEqual([getSyncStatus(id).member, await codes(id)], [true, ['list-chosen']])
})
