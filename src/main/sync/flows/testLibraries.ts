/** A person with keys and libraries of their own, for tests: all of it on this computer, really signed. */

import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { setDataFolder } from '../../dataFolder.ts'
import { closeDb } from '../../storage/database.ts'
import { forgetContentKey, initContentKey } from '../../storage/encryption.ts'
import { createLibrary } from '../../storage/libraries.ts'
import { testKeystore } from '../../storage/testLibrary.ts'
import { SharedFolder } from '../folder/sharedFolder.ts'
import { installSyncIdentitySetup } from '../store/identity.ts'
import { takePendingKit } from '../store/pendingKit.ts'
import { openTestSync } from '../testHost.ts'
import { connectLibrary } from './connect.ts'

/** Another call in the same test is another computer, which has the first one's place from then on. */
export async function openTestFolders(t: TestContext) {
  closeDb()
  forgetContentKey()
  takePendingKit()
  const place = mkdtempSync(join(tmpdir(), 'brindlewick-shared-'))
  t.after(() => rmSync(place, { recursive: true, force: true }))
  const dataFolder = await openTestSync(t, { openFolder: (root) => new SharedFolder(root) })
  installSyncIdentitySetup()

  /** From another computer to this one again. */
  function turnBack() {
    closeDb()
    forgetContentKey()
    setDataFolder(dataFolder)
    initContentKey(testKeystore)
  }

  function newFolder(name: string): string {
    const path = join(place, name)
    mkdirSync(path)
    return path
  }
  async function share(name: string) {
    const { id } = createLibrary({ name })
    const root = newFolder(name)
    await connectLibrary(id, root)
    return { id, root }
  }
  return { newFolder, share, turnBack }
}
