// Needs a process of its own: stopping sync ends all long work there.

import assert from 'node:assert/strict'
import { EventEmitter } from 'node:events'
import fs, { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises'
import { createFolder, getFolders } from '../library/folders.ts'
import type { Connection } from '../storage/connection.ts'
import { getDb, openAside, throughDb } from '../storage/database.ts'
import { updateProfile } from '../storage/identity.ts'
import { adoptTeamLibrary } from '../storage/libraries.ts'
import { writeInSteps } from '../storage/longTransaction.ts'
import { testKeystore } from '../storage/testLibrary.ts'
import { type Steps, suspendableTransaction, withTransaction } from '../storage/transactions.ts'
import { enqueueNew, waitingCount } from './changes/items/outbox.ts'
import { SharedFolder } from './folder/sharedFolder.ts'
import { installSync } from './install.ts'
import { folderChange, openTestFolder, TEAM } from './pages/testFolder.ts'
import { setAppFocused, startSyncScheduler, stopSyncScheduler, syncAll } from './scheduler.ts'
import { getSyncRow, insertSyncRow, libraryFileOf } from './store/syncRow.ts'

const SECOND = 1000
const MINUTE = 60 * SECOND

/** The scheduler runs, and the first passes are over. */
async function startScheduler(t: TestContext) {
  t.after(stopSyncScheduler)
  const folder = await openTestFolder(t)
  installSync({
    keystore: testKeystore,
    takesPreReleases: () => false,
    copyDeleted: async () => {},
  })
  // No implementation is given, so the real probe still runs; its recorded calls count the passes.
  const { mock } = t.mock.method(SharedFolder.prototype, 'probe')
  startSyncScheduler()
  // startSyncScheduler has already set off a pass, so this one queues behind it, and syncAll ends
  // with the later of the two. The count can then start from 0.
  await syncAll()
  mock.resetCalls()
  /** How many passes have begun since. */
  const passes = async () => {
    // A timer that fires merely sets a pass going; one turn lets it get as far as the probe. The
    // tests don't mock setImmediate, so this works under mocked timers too.
    await nextTurn()
    return mock.callCount()
  }
  return { ...folder, passes }
}

/** Gives the watches that are opened, which tell nothing by themselves. */
function replaceWatches(t: TestContext): EventEmitter[] {
  const watched: EventEmitter[] = []
  t.mock.method(fs, 'watch', () => {
    watched.push(Object.assign(new EventEmitter(), { close() {} }))
    return watched.at(-1)
  })
  // Modules that import watch from fs by name see the mock only after this.
  syncBuiltinESMExports()
  t.after(() => {
    t.mock.reset() // the timers too, which were exported along with it
    syncBuiltinESMExports()
  })
  return watched
}

test('a pass follows when a burst of edits is over, and none a write that was undone', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] })
  const { passes, written } = await startScheduler(t)
  for (const name of ['a', 'b', 'c']) {
    createFolder({ name, parentId: null }, TEAM)
    // Each edit starts the 150 ms debounce anew, and 149 is one short of it. So 447 ms go by
    // without a pass, until the tick of 1 below completes the 150 ms after c.
    t.mock.timers.tick(149)
  }
  assert.equal(await passes(), 0)
  t.mock.timers.tick(1)
  assert.equal(await passes(), 1)
  await syncAll()
  assert.equal(written().flatMap(({ lines }) => lines).length, 4)

  const before = await passes()
  // The throw rolls the transaction back. A pass is scheduled only after a commit, so nothing is
  // pending when the 150 ms are over.
  const undone = () => {
    createFolder({ name: 'd', parentId: null }, TEAM)
    throw new Error('undone')
  }
  assert.throws(() => withTransaction(getDb(), undone), /undone/)
  t.mock.timers.tick(150)
  assert.equal(await passes(), before)
  updateProfile({ deviceName: 'Desk' })
  t.mock.timers.tick(150)
  assert.equal(await passes(), before + 1)

  await syncAll()
  const beforeSave = await passes()
  const aside = openAside()
  const long = suspendableTransaction(aside)
  // Folder e is written on a connection of its own and stays uncommitted. Writing f on the main
  // one undoes it first, through beforeWrite, and a single pass follows.
  throughDb(aside, () => long.inside(() => createFolder({ name: 'e', parentId: null }, TEAM)))
  const main = getDb() as Connection
  main.beforeWrite = long.undo
  createFolder({ name: 'f', parentId: null }, TEAM)
  main.beforeWrite = null
  aside.close()
  t.mock.timers.tick(150)
  assert.equal(await passes(), beforeSave + 1, 'for what a long write gave way to')
})

test('what was changed last leaves before the library closes, and nothing follows', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] })
  const { passes, written } = await startScheduler(t)
  // Nobody awaits this write, so it may still be under way when the scheduler is told to stop.
  // Stopping waits for long writes before it clears isRunning, so their commit can still schedule
  // a pass, which then runs without its 150 ms delay.
  void writeInSteps(function* (): Steps<void> {
    yield
    createFolder({ name: 'a', parentId: null }, TEAM)
  })
  await stopSyncScheduler()
  assert.equal(written().at(-1)?.lines.at(-1)?.payload.row.name, 'a')
  const before = await passes()
  createFolder({ name: 'b', parentId: null }, TEAM)
  // Covers the debounce and both intervals. None fires: the interval is cleared, and schedule does
  // nothing once isRunning is false.
  t.mock.timers.tick(5 * MINUTE)
  assert.equal(await passes(), before)
})

test('whoever looks at the window sees what others do sooner', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] })
  const { passes } = await startScheduler(t)
  t.mock.timers.tick(30 * SECOND)
  assert.equal(await passes(), 1)
  await syncAll()
  const before = await passes()
  setAppFocused(false)
  t.mock.timers.tick(5 * MINUTE - 1)
  assert.equal(await passes(), before)
  t.mock.timers.tick(1)
  assert.equal(await passes(), before + 1)
  await syncAll()
  setAppFocused(true)
  // One pass came from the interval, one from the syncAll above and one from the focus itself,
  // which waits for no timer: 1 + 1 + 1 = 3.
  assert.equal(await passes(), before + 3)
})

test('a page that arrives is read soon', async (t) => {
  const { danPc } = await startScheduler(t)
  danPc.add(folderChange('a', 'a'))
  danPc.send()
  // Timers are real here, as is the watch: a pass is due 750 ms after the last event, well before
  // the interval of 30 s.
  while (getFolders(TEAM).length === 0) await wait(20)
})

test('a file that takes the place of a folder, or the reverse, doesn’t end the program', async (t) => {
  const { danPc, root } = await startScheduler(t)
  const pages = join(root, 'pages', danPc.keys.deviceId)
  for (const name of ['a', 'b', 'c']) {
    mkdirSync(join(pages, 'taken'), { recursive: true })
    danPc.add(folderChange(name, name))
    danPc.send()
    while (!getFolders(TEAM).some((folder) => folder.name === name)) await wait(20)
    rmSync(pages, { recursive: true })
    writeFileSync(pages, '')
    // Gives the watchers a turn while a file stands where the folder was. An error event that
    // nobody listens for would end the process.
    await nextTurn()
    rmSync(pages)
  }
})

test('a folder that can’t be watched is looked at no more often than others', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] })
  const watched = replaceWatches(t)
  const { passes } = await startScheduler(t)
  const open = watched.length
  assert.notEqual(open, 0)
  // An emitter throws on an error that nobody listens for, so this also needs a listener on the
  // watch. One pass follows after the debounce of 750 ms, but no watch is opened by then.
  watched[0].emit('error', new Error('ENOSPC'))
  t.mock.timers.tick(750)
  assert.deepEqual([await passes(), watched.length], [1, open])
  // With the next look at all folders, others are opened.
  await syncAll()
  // syncAll begins by retrying failed watches. As many are opened as at the start, not just the
  // one that failed: 3 would become 6.
  assert.equal(watched.length, 2 * open)
})

test('what one pass doesn’t write follows at once', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] })
  replaceWatches(t)
  const { passes } = await startScheduler(t)
  createFolder({ name: 'a', parentId: null }, TEAM)
  // These go straight into the outbox. The folder made above gives the pass something to send,
  // since runOne schedules another one only if something was sent and changes still wait.
  const gone = Array.from({ length: 2500 }, (_, n) => ({
    ...{ kind: 'block' as const, id: `gone-${n}`, op: 'upsert' as const },
  }))
  enqueueNew(getDb(), TEAM, gone)
  t.mock.timers.tick(150)
  await syncAll()
  const before = await passes()
  t.mock.timers.tick(150)
  assert.equal(await passes(), before + 1)
  await syncAll()
  assert.equal(waitingCount(getDb(), TEAM), 0)
})

// The last one: its pass never ends.
test('a folder that hangs holds up no other library, and takes one call', async (t) => {
  const { danPc } = await startScheduler(t)
  const hung = mkdtempSync(join(tmpdir(), 'brindlewick-hung-'))
  t.after(() => rmSync(hung, { recursive: true }))
  adoptTeamLibrary('hung', 'Hung', hung)
  insertSyncRow('hung', 'another', libraryFileOf(getSyncRow(TEAM)!))
  const probed: string[] = []
  // Taken before the method is replaced below, so that the other library's folder is still probed.
  const { probe } = SharedFolder.prototype
  t.mock.method(SharedFolder.prototype, 'probe', function (this: SharedFolder) {
    probed.push(this.root)
    return this.root === hung ? new Promise(() => {}) : probe.call(this)
  })
  danPc.add(folderChange('a', 'a'))
  danPc.send()
  // Not awaited, as syncAll would wait for the hung pass too. The first call starts that pass, the
  // second queues one behind it and the third shares the queued one, so the folder is probed once.
  for (let pass = 0; pass < 3; pass++) void syncAll()
  while (getFolders(TEAM).length === 0) await wait(20)
  assert.equal(probed.filter((root) => root === hung).length, 1)
})
