/*
 * Starts whole back ends as separate processes and checks how they begin, fail and end. Each test
 * makes its own data folder, in some cases with something in it that hinders the start, and then
 * looks at the answers over HTTP, the log, the database or the error of the start. Since stop
 * waits until the process has exited, log and database can be read after it, and as the test gave
 * the folder, stop leaves it in place.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { type TestContext, test } from 'node:test'
import { buildInterface } from '../scripts/build.js'
import { isDataFolderInUse } from '../src/platform/singleInstance.ts'
import { API_BASE_PATH, START_AGAIN_PATH } from '../src/shared/apiAddress.ts'
import { startBackEnd } from './support/backEnd.ts'
import { startModelServer } from './support/modelServer.ts'
import { PATIENCE_MS } from './support/patience.ts'

function newFolder(t: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-'))
  // What a browser was writing may come a moment after its end.
  t.after(() => rmSync(folder, { recursive: true, maxRetries: 9 }))
  return folder
}

test('the back end starts and quits in its order', async (t) => {
  const dataFolder = newFolder(t)
  // Running from sources is what makes the first log line say "run from source", which the order
  // below expects.
  const backEnd = await startBackEnd({ dataFolder, fromSources: true })
  const { status } = await backEnd.request('renderer', 'GET', '/settings')
  assert.equal(status, 200)
  await backEnd.stop()

  const log = readFileSync(join(dataFolder, 'logs', 'brindlewick.log'), 'utf8')
  // Lines of other levels or other parts give an empty list and vanish, so only the app's own
  // messages are compared.
  const told = log.split('\n').flatMap((line) => /INFO {2}app {3}(.*)/.exec(line)?.[1] ?? [])
  const order = [
    /^Brindlewick \S+ started \(run from source, .+, data folder: custom \(test or development\)\)$/,
    /^Library updated from version 0 to \d+/,
    /^Library opened: version \d+, 0 shared libraries, 0 prompts, 0 blocks, App Lock off$/,
    /^Ready: the library is open and the local server is running, \d+ ms after launch$/,
    /^Brindlewick is closing$/,
  ]
  // The loop below would not notice a message too many at the end, so the count is compared first.
  assert.equal(told.length, order.length)
  for (const [index, line] of order.entries()) assert.match(told[index], line)
  // SQLite removes its -wal file when the last connection closes properly; a leftover file would
  // mean that the process ended with the database open.
  assert.ok(!existsSync(join(dataFolder, 'brindlewick.db-wal')), 'the database was closed')
})

test('a library that couldn’t be opened is, once that can be', async (t) => {
  const dataFolder = newFolder(t)
  const library = join(dataFolder, 'brindlewick.db')
  writeFileSync(library, 'damaged'.repeat(1000))
  const backEnd = await startBackEnd({ dataFolder })
  t.after(() => backEnd.stop())
  const settings = () =>
    backEnd.request<{ error?: { message: string } }>('renderer', 'GET', '/settings')
  // The 204 comes although the file is still damaged: it doesn't tell whether the library opened.
  // That shows only in the next request.
  assert.equal((await backEnd.request('renderer', 'POST', START_AGAIN_PATH)).status, 204)
  assert.match((await settings()).body.error!.message, /brindlewick\.db is damaged/)
  rmSync(library)
  // This works without ?anew, unlike in the next test, where the folder had a working library
  // before.
  await backEnd.request('renderer', 'POST', START_AGAIN_PATH)
  assert.equal((await settings()).status, 200)
})

test('a library that has gone begins anew only when the person says so', async (t) => {
  const dataFolder = newFolder(t)
  const library = join(dataFolder, 'brindlewick.db')
  // A first run creates the library, so that there is one to go missing.
  await (await startBackEnd({ dataFolder })).stop()
  rmSync(library)
  const backEnd = await startBackEnd({ dataFolder })
  t.after(() => backEnd.stop())
  const settings = async () => (await backEnd.request('renderer', 'GET', '/settings')).status
  // The order matters: once the last call has begun a new library, settings would answer 200
  // whatever was asked. The middle case shows that ?anew from the mcp client changes nothing.
  for (const [client, path, expected] of [
    ['renderer', START_AGAIN_PATH, 500],
    ['mcp', `${START_AGAIN_PATH}?anew`, 500],
    ['renderer', `${START_AGAIN_PATH}?anew`, 200],
  ] as const) {
    await backEnd.request(client, 'POST', path)
    assert.equal(await settings(), expected, `${client} ${path}`)
  }
})

test('quitting ends an answer of a model, and stores how far it came', async (t) => {
  const dataFolder = newFolder(t)
  const model = await startModelServer()
  t.after(() => model.close())
  const backEnd = await startBackEnd({ dataFolder })
  await backEnd.request('renderer', 'PUT', '/ai/keys/openai-compatible', { baseUrl: model.address })
  model.play({ says: ['So far'], ends: 'never' })
  // Calls fetch directly because backEnd.request reads the whole body before it returns, and this
  // answer doesn't end by itself.
  const answer = await fetch(`http://127.0.0.1:${backEnd.port}${API_BASE_PATH}/ai/assist`, {
    method: 'POST',
    headers: {
      Authorization: `Bearer ${backEnd.tokens.renderer}`,
      'Content-Type': 'application/json',
    },
    body: JSON.stringify({ target: 'block', text: 'Hello', model: 'any', stream: true }),
  })
  const reader = answer.body!.pipeThrough(new TextDecoderStream()).getReader()
  // Gathers the pieces, as the words may arrive split over several reads. Only when they have come
  // through is the back end stopped, so it is surely in the middle of the answer.
  for (let text = ''; !text.includes('So far'); ) text += (await reader.read()).value
  await backEnd.stop()

  assert.ok(!existsSync(join(dataFolder, 'brindlewick.db-wal')), 'the database was closed')
  const db = new DatabaseSync(join(dataFolder, 'brindlewick.db'))
  t.after(() => db.close())
  const run = db.prepare('SELECT outcome, output_tokens AS tokens FROM ai_runs').get()
  // Rows from node:sqlite have no prototype, which the strict comparison would count as a
  // difference; the spread makes a plain object.
  assert.deepEqual({ ...run }, { outcome: 'pending', tokens: 2 })
})

test('told to quit while its window opens, it quits', async (t) => {
  const dataFolder = newFolder(t)
  await buildInterface()
  // These variables are applied after those that startBackEnd sets itself, so they replace its '1'
  // for BRINDLEWICK_TEST_NO_WINDOW.
  const backEnd = await startBackEnd({
    dataFolder,
    env: { BRINDLEWICK_TEST_NO_WINDOW: '', DISPLAY: '', WAYLAND_DISPLAY: '' },
  })
  await backEnd.stop()
  const log = readFileSync(join(dataFolder, 'logs', 'brindlewick.log'), 'utf8')
  // Without the m flag, $ matches only at the end of the whole log, so nothing may be logged after
  // the closing line.
  assert.match(log, /Brindlewick is closing\n$/)
  assert.ok(!existsSync(join(dataFolder, 'brindlewick.db-wal')), 'the database was closed')
})

test('a taken port ends the start with an explanation', async (t) => {
  const dataFolder = newFolder(t)
  // Port 0 lets the system choose a free port. This server keeps it until the test is over, so the
  // back end is bound to find it taken.
  const other = createServer().listen(0, '127.0.0.1')
  t.after(() => other.close())
  await once(other, 'listening')
  const { port } = other.address() as { port: number }
  const start = startBackEnd({ dataFolder, env: { BRINDLEWICK_API_PORT: String(port) } })
  // startBackEnd puts what the child wrote to stderr into its error. The dot matches no line
  // break, so both parts have to stand on one line.
  await assert.rejects(
    start,
    new RegExp(`Port ${port} refused .*Brindlewick couldn't open port ${port}`),
  )
})

test('a data folder that can’t be used ends the start with a sentence', async (t) => {
  const dataFolder = newFolder(t)
  mkdirSync(join(dataFolder, 'instance-lock')) // a folder in the place of the file
  const problem = /did not start: Brindlewick can't use its data folder \S+: unable to open/
  await assert.rejects(startBackEnd({ dataFolder }), problem)
})

test('a library of a newer version answers everything with what to do', async (t) => {
  const dataFolder = newFolder(t)
  const db = new DatabaseSync(join(dataFolder, 'brindlewick.db'))
  // SQLite keeps user_version in the database file itself, so this otherwise empty file passes for
  // a library of version 9999.
  db.exec('PRAGMA user_version = 9999')
  db.close()
  const backEnd = await startBackEnd({ dataFolder })
  const { status, body } = await backEnd.request('renderer', 'GET', '/blocks')
  // Stops before the assertions, so that a failing one leaves no process behind.
  await backEnd.stop()
  assert.equal(status, 500)
  assert.match(JSON.stringify(body), /Your library was saved by a newer version of Brindlewick/)
})

test('the back end ends with the process that started it', async (t) => {
  const dataFolder = newFolder(t)
  const source = `
    import { startBackEnd } from ${JSON.stringify(import.meta.resolve('./support/backEnd.ts'))}
    await startBackEnd({ dataFolder: ${JSON.stringify(dataFolder)} })
    console.log('started')`
  // A process in between is needed, because the test can't kill itself: the back end is the child
  // of this starter.
  const starter = spawn(process.execPath, ['--input-type=module', '--eval', source])
  await once(starter.stdout, 'data')
  // Shows that the check does report a folder in use; otherwise the one after the kill would prove
  // nothing.
  assert.ok(isDataFolderInUse(dataFolder))
  // SIGKILL leaves the starter no chance to call stop, so the back end has to notice the closed
  // channel by itself.
  starter.kill('SIGKILL')
  // The back end isn't a child of this process, so there is no exit to await; the released folder
  // tells instead.
  await t.waitFor(() => assert.ok(!isDataFolderInUse(dataFolder)), { timeout: PATIENCE_MS })
  assert.ok(!existsSync(join(dataFolder, 'brindlewick.db-wal')), 'the database was closed')
})
