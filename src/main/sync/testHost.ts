/** An empty library with sync's surroundings, for one test. */

import type { TestContext } from 'node:test'
import { setDeviceNameListener, setIdentitySetup, setWriteListener } from '../storage/syncHooks.ts'
import { openTestLibrary, testKeystore } from '../storage/testLibrary.ts'
import { initSodium } from './format/crypto.ts'
import { installSyncHost, type SyncHost } from './host.ts'
import { takePendingKit } from './store/pendingKit.ts'

/** Gives its data folder. Only what the test hands in differs from a quiet computer. */
export async function openTestSync(t: TestContext, host: Partial<SyncHost> = {}): Promise<string> {
  await initSodium()
  installSyncHost({
    keystore: testKeystore,
    now: () => new Date(),
    openFolder: (root) => {
      throw new Error(`This test has no folder ${root}.`)
    },
    takesPreReleases: () => false,
    copyDeleted: async () => {},
    ...host,
  })
  t.after(() => {
    installSyncHost(null)
    // What a test installed beyond the host would find none in the next one.
    setIdentitySetup(null)
    setWriteListener(null)
    setDeviceNameListener(null)
    takePendingKit()
  })
  return openTestLibrary(t)
}
