/** Everything that the rest of the program calls of sync without knowing it. */

import type { DatabaseSync } from 'node:sqlite'
import { PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import { whyReadOnly } from '../../shared/libraries.ts'
import { getDb } from '../storage/database.ts'
import { requireLibrary } from '../storage/libraries.ts'
import { onSettingsSaved } from '../storage/settings.ts'
import { setDeviceNameListener, setWhyReadOnly, setWriteListener } from '../storage/syncHooks.ts'
import { onCommit, onRollback } from '../storage/transactions.ts'
import { overviewOf } from './answers/overview.ts'
import { setLocationListener } from './folder/locations.ts'
import { SharedFolder } from './folder/sharedFolder.ts'
import { hasHangingCall } from './folder/turns.ts'
import { installSyncHost, type SyncHost } from './host.ts'
import { announcePcName } from './pages/own/acks.ts'
import { localChange, watchLibraryFolders } from './scheduler.ts'
import { installSyncIdentitySetup } from './store/identity.ts'

/** Once, before the database opens. */
export function installSync(host: Omit<SyncHost, 'now' | 'openFolder'>) {
  installSyncHost({
    ...host,
    now: () => new Date(),
    openFolder: (root) => new SharedFolder(root),
  })
  installSyncIdentitySetup()
  setWriteListener(noteWrite)
  // The person's settings travel with their own library.
  onSettingsSaved(() => localChange(PERSONAL_LIBRARY_ID))
  setDeviceNameListener(() => {
    for (const libraryId of announcePcName()) localChange(libraryId)
  })
  setWhyReadOnly((libraryId) => whyReadOnly(overviewOf(requireLibrary(getDb(), libraryId))))
  setLocationListener(watchLibraryFolders)
  process.on('exit', endInSpiteOfFolders)
}

/** The libraries that the open transaction of each connection has changed. */
const changing = new WeakMap<DatabaseSync, Set<string>>()

function noteWrite(libraryId: string) {
  const changed = changing.getOrInsertComputed(getDb(), () => new Set())
  if (changed.has(libraryId)) return
  changed.add(libraryId)
  onRollback(() => changed.delete(libraryId))
  onCommit(() => {
    changed.delete(libraryId)
    localChange(libraryId)
  })
}

/** A thread that waits for a drive which has gone would keep the process for ever. */
function endInSpiteOfFolders() {
  if (hasHangingCall()) process.kill(process.pid, 'SIGKILL')
}
