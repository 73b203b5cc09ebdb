import assert from 'node:assert/strict'
import { renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { connectLibrary } from '../flows/connect.ts'
import { chooseFolderAgain, putInNewFolder } from '../flows/folders.ts'
import { openTestFolders } from '../flows/testLibraries.ts'
import { syncLibrary } from '../pass.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'

test('no library begins inside another one’s folder, and one that is there goes on', async (t) => {
  const { newFolder, share } = await openTestFolders(t)
  const { id, root } = await share('Team')
  const inner = newFolder('Team/Personal')
  const refusal = { message: SYNC_MESSAGES.insideLibrary }
  await assert.rejects(connectLibrary('local', inner), refusal)
  await assert.rejects(putInNewFolder(id, inner), refusal)
  await assert.rejects(connectLibrary('local', dirname(root)), { code: 'FOLDER_TAKEN' })
  rmSync(inner, { recursive: true })

  const outside = newFolder('Personal')
  await connectLibrary('local', outside)
  renameSync(outside, inner)
  assert.equal((await chooseFolderAgain('local', inner)).state, 'synced')
  const told = async () => (await syncLibrary(id))!.issues.map(({ message }) => message)
  assert.deepEqual(await told(), [])
  writeFileSync(join(inner, 'letter.txt'), '')
  assert.match((await told()).join(), /^1 file .*: Personal\/letter\.txt\./)
})
