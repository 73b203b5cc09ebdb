/*
 * Checks that a folder line written under a member list version that later loses out is sent a
 * second time, but only once the wait for a version that never comes has run out.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createFolder } from '../../../library/folders.ts'
import { setMemberRole } from '../../flows/memberActions.ts'
import { canonicalBytes } from '../../format/canonical.ts'
import { hashHex } from '../../format/crypto.ts'
import { recordFileName } from '../../format/layout.ts'
import { recordFileBytes, recordPath } from '../../format/records.ts'
import { byPerson, nextVersion } from '../../members/testTeam.ts'
import { openTestFolder, TEAM } from '../testFolder.ts'

test('what was written under a dropped version is sent again, whatever a stranger claims', async (t) => {
  let now = Date.now()
  const folder = await openTestFolder(t, () => new Date(now))
  const { lib, ana, dan, head, put, sync, written } = folder
  await sync()
  const before = head()
  await setMemberRole(TEAM, dan.memberId, 'reader')
  createFolder({ name: 'a', parentId: null }, TEAM)
  await sync()

  // Built on `before`, so it competes with the version that made Dan a reader, under which the
  // folder's line was written.
  const { record } = nextVersion(lib, before, byPerson(ana), [{ type: 'rename', name: 'New' }])
  put(recordPath(record), recordFileBytes(record))
  const claim = canonicalBytes({ version: 9, prev: 'ab'.repeat(32) })
  // Its `prev` names no version that exists here, so the list counts as unsettled and
  // `reemitOffBranch` returns early: the count stays at 1.
  put(recordFileName(9, hashHex(claim)), claim)
  const timesSent = () =>
    written()
      .flatMap(({ lines }) => lines)
      .filter(({ payload }) => payload.kind === 'folder').length
  await sync()
  assert.equal(timesSent(), 1)
  for (const minutes of [25 * 60, 15]) {
    now += minutes * 60 * 1000
    await sync()
  }
  assert.equal(timesSent(), 2)
})
