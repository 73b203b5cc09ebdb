// Needs a process of its own: it works in the data folder of a back end.

import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { setDataFolder } from '../src/main/dataFolder.ts'
import { closeDb, getDb } from '../src/main/storage/database.ts'
import { forgetContentKey, initContentKey } from '../src/main/storage/encryption.ts'
import { initSodium } from '../src/main/sync/format/crypto.ts'
import { installSync } from '../src/main/sync/install.ts'
import { openKeystore } from '../src/platform/keystore.ts'
import type { ListedBlock } from '../src/shared/items.ts'
import { foundLibraries, joinLibraries } from './prove/sync/founding.ts'
import { type BackEnd, startBackEnd } from './support/backEnd.ts'

test('what is saved on one computer is soon on the other', async (t) => {
  await initSodium()
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-sync-'))
  const root = join(folder, 'shared')
  mkdirSync(root)
  const { pcs, libraries } = foundLibraries()
  const backEnds: BackEnd[] = []
  // The back ends stop first, because their data folders lie in the folder that is then removed.
  t.after(async () => {
    await Promise.all(backEnds.map((backEnd) => backEnd.stop()))
    rmSync(folder, { recursive: true })
  })
  // Each turn prepares one computer's data within this process, which has one data folder set at a
  // time. So the turns can't run side by side, and the folder has to be set before the keystore,
  // the key and the database are used.
  for (const [index, keys] of pcs.slice(0, 2).entries()) {
    const dataFolder = join(folder, `${index}`)
    mkdirSync(dataFolder)
    setDataFolder(dataFolder)
    const keystore = openKeystore({ ...process.env, XDG_STATE_HOME: join(dataFolder, 'state') })
    installSync({ keystore, takesPreReleases: () => false, copyDeleted: async () => {} })
    initContentKey(keystore)
    getDb()
    joinLibraries(dataFolder, keys, [{ ...libraries[0], root }])
    // Lets go of this computer's database and key before its back end opens the same folder, and
    // before the next turn sets another.
    closeDb()
    forgetContentKey()
    backEnds.push(await startBackEnd({ dataFolder }))
  }

  const [one, other] = backEnds
  const block = { type: 'Task', name: 'Letter', content: 'Write a letter.' }
  assert.equal((await one.request('renderer', 'POST', '/blocks', block)).status, 201)
  let blocks: ListedBlock[] = []
  // The 201 tells only that the first computer has the block. The other one begins without any, so
  // the first that it lists must have come through the shared folder.
  while (blocks.length === 0) {
    await wait(50)
    blocks = (await other.request<ListedBlock[]>('renderer', 'GET', '/blocks')).body
  }
  assert.equal(blocks[0].content, block.content)
})
