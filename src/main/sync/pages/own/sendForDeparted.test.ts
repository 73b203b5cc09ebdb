/*
 * Follows `bringAlong` through a change of folder: four others have written, three of their page
 * directories are deleted and Eva's comes late. Only what Dan wrote may be sent again by this
 * computer.
 */
import assert from 'node:assert/strict'
import { renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { chooseFolderAgain } from '../../flows/folders.ts'
import { addMember, newPerson } from '../../members/testTeam.ts'
import { folderChange, openTestFolder, TEAM } from '../testFolder.ts'

test('in a new place, what was read of those who never come there is brought along', async (t) => {
  const { root, lib, dan, sign, sync, written, otherPc } = await openTestFolder(t)
  const [eva, gus, ida] = [newPerson(), newPerson(), newPerson()]
  sign([addMember(lib, eva, 'owner'), addMember(lib, gus, 'editor'), addMember(lib, ida, 'editor')])
  const pcs = [dan, eva, gus, ida].map((person) => otherPc(person.pcs[0]))
  for (const [at, name] of ['by Dan', 'by Eva', 'by Gus', 'by Ida'].entries()) {
    pcs[at].add(folderChange(name, name))
    pcs[at].send()
  }
  await sync()
  // Nobody vouches for what Gus and Ida wrote last: it doesn't count any more.
  sign([{ type: 'remove-member', memberId: gus.memberId }], new Map())
  sign([{ type: 'set-role', memberId: ida.memberId, role: 'reader' }], new Map())
  // From here on the pages of Eva's computer are the ones `bringAlong` waits for.
  sign([{ type: 'transfer', memberId: eva.memberId }])
  await sync()

  const [dans, evas, ...others] = pcs.map(({ keys }) => join(root, 'pages', keys.deviceId))
  for (const pages of [dans, ...others]) rmSync(pages, { recursive: true })
  // Parked beside the folder, not in it, so that a pass finds no page of hers.
  renameSync(evas, `${root}-late`)
  const brought = () =>
    written().flatMap(({ lines }) =>
      lines.flatMap(({ payload }) => (payload.kind === 'folder' ? payload.id : [])),
    )
  await chooseFolderAgain(TEAM, root)
  assert.deepEqual(brought(), [], 'while the files of whoever put it there are still to come')
  renameSync(`${root}-late`, evas)
  await sync()
  await sync()
  // Dan is still a writer without pages. Eva's own pages are back, Gus is no longer a member and
  // Ida is a reader, so none of theirs is sent.
  assert.deepEqual(brought(), ['by Dan'])
})
