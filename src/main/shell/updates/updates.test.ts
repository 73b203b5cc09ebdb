/*
 * Runs the updater against a local HTTP server, a real tar archive and a test data folder, from
 * the check through the download to the swap of the installed folder. The setup function hands out
 * live objects: a test changes the feed or the served bytes between steps, and the server uses
 * them in its next answer. Pushed states collect in one list, across restarts too. An automatic
 * check returns before its download ends, so tests wait for a state to be reached, while a
 * download asked for over the bridge answers with its final state.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { PATIENCE_MS } from '../../../../tests/support/patience.ts'
import {
  CHECK_FOR_UPDATES_CHANNEL,
  DOWNLOAD_UPDATE_CHANNEL,
  INSTALL_UPDATE_CHANNEL,
} from '../../../bridge/channels.ts'
import type { UpdateState } from '../../../bridge/types.ts'
import { BridgeHost } from '../../../platform/window/bridgeHost.ts'
import { updateSettings } from '../../storage/settings.ts'
import { openTestLibrary } from '../../storage/testLibrary.ts'
import { Updates, updateErrorMessage, updateSource } from './updates.ts'

const THIS_SYSTEM = `${process.platform}-${process.arch}`

/** A feed that offers version 2.0.0, and the application's own folder with version 1.0.0 in it. */
async function openUpdates(t: TestContext) {
  const dataFolder = openTestLibrary(t)
  const folders = { old: join(dataFolder, 'app'), new: join(dataFolder, 'made') }
  // The keys themselves are written as the content, so the installed version later reads as 'old'
  // or 'new', not as a number.
  for (const [version, folder] of Object.entries(folders)) {
    mkdirSync(folder)
    writeFileSync(join(folder, 'version'), version)
  }
  const archive = execFileSync('tar', ['-czf', '-', '-C', folders.new, '.'])
  const sha256 = createHash('sha256').update(archive).digest('hex')
  const feed = {
    version: '2.0.0',
    archives: {
      [THIS_SYSTEM]: {
        path: 'archive',
        bytes: archive.length,
        sha256,
      },
    },
  }
  // Replacing the archive here leaves the feed's size and digest as they were, which is how a test
  // serves a wrong file.
  const served = { archive, breaksOff: false, ranges: [] as (string | undefined)[] }
  const server = createServer(async (request, response) => {
    if (request.url === '/latest.json') return response.end(JSON.stringify(feed))
    const { range } = request.headers
    served.ranges.push(range)
    // 'bytes=10-' gives 10, and a request without a range gives 0, the whole archive.
    const start = Number(/\d+/.exec(range ?? '')?.[0] ?? 0)
    response.writeHead(range ? 206 : 200, { 'Content-Length': archive.length - start })
    if (!served.breaksOff) return response.end(served.archive.subarray(start))
    // The header has promised the full length, so ending after 10 bytes counts as a failure for
    // the client.
    response.write(served.archive.subarray(0, 10))
    const download = join(dataFolder, 'updates', `${sha256}.tar.gz`)
    // The connection is cut only once these 10 bytes are on the disk. Otherwise the next try could
    // find a shorter file and ask for another range. While the file doesn't exist yet, the read
    // throws and the wait goes on.
    const hasBegun = () => assert.equal(readFileSync(download).length, 10)
    await t.waitFor(hasBegun, { timeout: PATIENCE_MS })
    response.destroy()
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const stopServer = () => {
    // Closing the server by itself would let connections that are in use go on.
    server.closeAllConnections()
    server.close()
  }
  t.after(stopServer)

  const states: UpdateState[] = []
  let bridge: BridgeHost
  let restarts = 0
  // Each call stands for another launch over the same data folder, with a fresh bridge, so
  // questions asked afterwards go to the newest instance.
  const start = (currentVersion = '1.0.0') => {
    bridge = new BridgeHost()
    const updates = new Updates({
      bridge,
      getMainWindow: () => ({ push: (_channel, state) => states.push(state as UpdateState) }),
      dataFolder,
      currentVersion,
      source: {
        feed: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
        firstCheckMs: 1_000_000,
        installFolder: folders.old,
      },
      restart: () => restarts++,
    })
    t.after(() => updates.stop())
    return updates
  }
  return {
    updates: start(),
    start,
    feed,
    served,
    stopServer,
    states,
    ask: (channel: string) => bridge.answer(channel, []) as Promise<UpdateState>,
    reached: (status: UpdateState['status']) =>
      t.waitFor(() => assert.equal(states.at(-1)?.status, status), { timeout: PATIENCE_MS }),
    installFolder: folders.old,
    installedVersion: () => readFileSync(join(folders.old, 'version'), 'utf8'),
    restarts: () => restarts,
  }
}

test('a newer version is downloaded, and put in place when the application closes', async (t) => {
  const { updates, states, reached, installedVersion } = await openUpdates(t)
  await updates.check(false)
  await reached('ready')
  // An automatic check doesn't announce that it is checking. The first download state is the one
  // at 0 percent, the next comes from progress; how many more follow depends on the pieces, hence
  // the slice.
  assert.deepEqual(states.map((state) => state.status).slice(0, 3), [
    'idle',
    'downloading',
    'downloading',
  ])
  assert.equal(updates.diagnostics().lastCheck?.result, 'version 2.0.0 available')

  // Saving the setting reaches the updater at once and changes the state that is already ready,
  // without another check.
  updateSettings({ autoInstallUpdates: false })
  assert.deepEqual(states.at(-1), { status: 'ready', version: '2.0.0', installsOnClose: false })
  await updates.installIfWanted()
  assert.equal(installedVersion(), 'old')

  updateSettings({ autoInstallUpdates: true })
  await updates.installIfWanted()
  assert.equal(installedVersion(), 'new')
})

test('without automatic updates, each step waits for the person', async (t) => {
  const { updates, ask, restarts, installedVersion } = await openUpdates(t)
  updateSettings({ autoInstallUpdates: false })
  assert.deepEqual(await ask(CHECK_FOR_UPDATES_CHANNEL), { status: 'available', version: '2.0.0' })
  const ready = { status: 'ready', version: '2.0.0', installsOnClose: false }
  assert.deepEqual(await ask(DOWNLOAD_UPDATE_CHANNEL), ready)
  // A check leaves a ready update alone, so the answer is the same state and the download isn't
  // repeated.
  assert.deepEqual(await ask(CHECK_FOR_UPDATES_CHANNEL), ready)
  // This only marks the install as wanted and calls restart. The folder is replaced in the closing
  // step below, where the mark outweighs the setting that is off.
  await ask(INSTALL_UPDATE_CHANNEL)
  assert.equal(restarts(), 1)
  await updates.installIfWanted()
  assert.equal(installedVersion(), 'new')
})

test('an interrupted download goes on where it stopped', async (t) => {
  t.mock.method(console, 'error', () => {})
  const { updates, served, reached } = await openUpdates(t)
  served.breaksOff = true
  await updates.check(false)
  // Nobody asked for this check, yet the error is shown, because the page had already heard of a
  // download.
  await reached('error')
  served.breaksOff = false
  await updates.check(false)
  await reached('ready')
  // The second request starts after the 10 bytes kept on disk. Being ready also proves that both
  // parts together have the right digest.
  assert.deepEqual(served.ranges, [undefined, 'bytes=10-'])
})

test('a file that is not the one of the feed is thrown away', async (t) => {
  t.mock.method(console, 'error', () => {})
  const { updates, served, reached, installedVersion } = await openUpdates(t)
  // Zeros of the same length pass the size check, so it is the digest that has to refuse them.
  served.archive = Buffer.alloc(served.archive.length)
  await updates.check(false)
  await reached('error')
  await updates.installIfWanted()
  assert.equal(installedVersion(), 'old')
})

test('an update that can’t be unpacked leaves everything as it was, and the next start says so', async (t) => {
  const { updates, start, states, feed, served, reached, installFolder, installedVersion } =
    await openUpdates(t)
  served.archive = Buffer.alloc(served.archive.length)
  // With its digest in the feed, the bad archive passes both digest checks and fails only when tar
  // unpacks it.
  feed.archives[THIS_SYSTEM]!.sha256 = createHash('sha256').update(served.archive).digest('hex')
  await updates.check(false)
  await reached('ready')
  await assert.rejects(updates.installIfWanted())
  assert.equal(installedVersion(), 'old')
  assert.ok(!existsSync(`${installFolder}.new`))

  // The failed version is not newer than this build, so the note about it is ignored. It stays on
  // the disk, and the older build started next still reads it.
  start('2.0.0')
  assert.deepEqual(states.at(-1), { status: 'idle' }, 'it was installed by hand')
  const next = start()
  const failed = states.at(-1)
  const problem = failed?.status === 'error' ? failed.message : ''
  assert.match(problem, /^Version 2.0.0 couldn’t be installed/)
  // The download step deletes the note but keeps the archive, which is already complete. The
  // problem still shows because the failed version was read when this instance was made.
  await next.check(false)
  await reached('ready')
  assert.deepEqual(states.at(-1), {
    status: 'ready',
    version: '2.0.0',
    installsOnClose: true,
    problem,
  })
})

test('only a check that the person asked for says that it failed', async (t) => {
  t.mock.method(console, 'error', () => {})
  const { updates, states, stopServer, ask } = await openUpdates(t)
  stopServer()
  await updates.check(false)
  // The only state is the one from the constructor: the silent failure went to the log.
  assert.deepEqual(states, [{ status: 'idle' }])
  const state = await ask(CHECK_FOR_UPDATES_CHANNEL)
  assert.match(state.status === 'error' ? state.message : '', /^Couldn’t reach the update server/)
})

test('other failures are not blamed on the connection', () => {
  const message = 'Couldn’t check for updates. Brindlewick tries again later.'
  assert.equal(updateErrorMessage(new Error('bad signature')), message)
  // The code marks this as a disk problem, which is looked for before any connection error.
  const full = Object.assign(new Error('write'), { code: 'ENOSPC' })
  assert.match(updateErrorMessage(full), /^The disk is full/)
})

test('the same version is no update', async (t) => {
  const { feed, ask } = await openUpdates(t)
  feed.version = '1.0.0'
  assert.deepEqual(await ask(CHECK_FOR_UPDATES_CHANNEL), { status: 'up-to-date' })
})

test('updates come only to installed builds, or from a feed on trial', (t) => {
  const dataFolder = openTestLibrary(t)
  const place = { env: {}, appFolder: '/app', dataFolder }
  const trial = { ...place, env: { BRINDLEWICK_TEST_UPDATE_FEED: 'http://127.0.0.1:1' } }
  assert.equal(updateSource(true, { ...place, platform: 'linux' }), null)
  assert.equal(updateSource(false, { ...place, platform: 'win32' }), null)
  // A packaged build ignores the trial variable: it keeps its own folder, and no trial file is
  // written.
  assert.equal(updateSource(true, { ...trial, platform: 'win32' })?.installFolder, '/app')
  assert.ok(!existsSync(join(dataFolder, 'test-app-update.yml')))
  // The trial feed is considered before the platform, so it works on Linux as well.
  const source = updateSource(false, { ...trial, platform: 'linux' })
  assert.equal(source?.feed, 'http://127.0.0.1:1')
  assert.ok(source?.installFolder.startsWith(dataFolder), 'never the sources')
  assert.ok(readdirSync(dataFolder).includes('test-app-update.yml'))
})
