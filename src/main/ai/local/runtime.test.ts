// Needs a process of its own: it starts others and reads what they leave.
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { PATIENCE_MS } from '../../../../tests/support/patience.ts'
import { loopbackFetch } from '../../http.ts'
import { writeSetting } from '../../storage/settingRows.ts'
import { getSettings, settingsSynced } from '../../storage/settings.ts'
import { openTestLibrary } from '../../storage/testLibrary.ts'
import { LOCAL_RUNTIME_MESSAGES } from '../localModel.ts'
import { LocalRuntime } from './LocalRuntime.ts'
import { localModels, prepareLocalModel, stopLocalModel } from './localModels.ts'
import { modelsDir } from './modelsFolder.ts'
import { processPath, readCommand } from './processes.ts'

/**
 * The script that plays the server. What it does is chosen by the text that addModel writes as the
 * content of the model file.
 */
const SERVER = fileURLToPath(new URL('../../../../tests/support/localServer.ts', import.meta.url))
const WATCHDOG = fileURLToPath(new URL('./watchdog.ts', import.meta.url))

type Options = ConstructorParameters<typeof LocalRuntime>[0]

test('requests share one server, which ends a while after the last', async (t) => {
  // The runtime reads this through a function, so the test can change the setting while the server
  // runs.
  let minutes: number | null = 10
  const runtime = openRuntime(t, 'Hello', { idleMs: 400, idleMinutes: () => minutes })
  // Both are asked for before either is ready, so the second has to join the start that is under
  // way instead of launching its own server.
  const [first, second] = await Promise.all([runtime.acquire(), runtime.acquire()])
  assert.equal(first.baseUrl, second.baseUrl)
  const answer = await fetch(`${first.baseUrl}/chat/completions`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${first.token}` },
    body: JSON.stringify({ model: 'm', messages: [] }),
  })
  assert.match(await answer.text(), /Hello/)
  // One that listened to the whole network would answer here, too.
  await assert.rejects(fetch(first.baseUrl.replace('127.0.0.1', '127.0.0.2')), TypeError)

  first.release()
  // Releasing a lease twice must count once. Otherwise this call would give up the hold of the
  // second lease.
  first.release()
  // Longer than the idle time of 400 ms: a server that had lost its last lease would have ended by
  // now.
  await sleep(500)
  assert.ok(runtime.status().running, 'one lease holds it')
  second.release()
  await sleep(200)
  // The change comes 200 ms into the idle wait. The server must still end afterwards, and not stay
  // because its wait was disturbed.
  minutes = 5
  runtime.idleSettingChanged()
  await until(() => !runtime.status().running)
  await until(() => !existsSync(first.recordPath))
  // An end for idleness is intended, so the lease must not report it as a crash.
  assert.equal(second.stoppedUnexpectedly(), false)
})

// The printed texts are chosen to match the patterns in ServerRun. For example, "failed to
// allocate buffer" matches MEMORY_FAILURE and becomes noMemory, while "couldn't bind to port"
// matches BIND_FAILURE, which gives PortTaken first and startFailed in the end.
for (const [what, behaviour, message] of [
  ['no memory', 'prints failed to allocate buffer', LOCAL_RUNTIME_MESSAGES.noMemory],
  ['a damaged file', 'prints error loading model: not whole', LOCAL_RUNTIME_MESSAGES.modelDamaged],
  ['a port that stays taken', "prints couldn't bind to port", LOCAL_RUNTIME_MESSAGES.startFailed],
  ['a server that never answers', 'silent', LOCAL_RUNTIME_MESSAGES.timedOut],
] as const) {
  test(`${what} is told to the request, and shown in the settings when it happens again`, async (t) => {
    // The silent server has to run into the limit, so that is short. The others get the full
    // patience, or a slow computer would report timedOut instead of the expected message.
    const runtime = openRuntime(t, behaviour, {
      healthTimeoutMs: behaviour === 'silent' ? 700 : PATIENCE_MS,
    })
    await assert.rejects(runtime.acquire(), { message })
    assert.equal(runtime.status().lastError, undefined)
    await assert.rejects(runtime.acquire(), { message })
    assert.equal(runtime.status().lastError, message)
    assert.equal(runtime.status().running, false)
  })
}

test('a start in the background tells of its failure in the settings at once', async (t) => {
  const runtime = openRuntime(t, 'prints failed to allocate buffer')
  // No request waits for this start, so nothing is rejected and the failure can be seen in the
  // status alone.
  runtime.warmUp()
  await until(() => runtime.status().lastError !== undefined)
  assert.partialDeepStrictEqual(runtime.status(), {
    lastError: LOCAL_RUNTIME_MESSAGES.noMemory,
    lastErrorDetails: 'failed to allocate buffer',
  })
})

test('a server that is stopped while it starts is no failure, and the next one can be used', async (t) => {
  let isStopped = false
  const runtime = openRuntime(t, 'Hello', {
    idleMs: 1,
    idleMinutes: () => 10,
    async fetch(...request) {
      const response = await loopbackFetch(...request)
      // The server has answered, but the runtime hasn't seen the answer yet, so the stop falls
      // into the middle of the start. The flag limits this to the first answer, and the second
      // acquire can succeed.
      if (!isStopped) runtime.stop()
      isStopped = true
      return response
    },
  })
  await assert.rejects(runtime.acquire(), { message: LOCAL_RUNTIME_MESSAGES.crashed })
  const { baseUrl, token, release } = await runtime.acquire()
  const request = { method: 'POST', headers: { Authorization: `Bearer ${token}` }, body: '{}' }
  // The answer proves that the second server is really usable, and that the stop of the first
  // didn't carry over to it.
  assert.equal((await fetch(`${baseUrl}/chat/completions`, request)).status, 200)
  release()
  await until(() => !runtime.status().running)
})

test('what can be known is refused before anything starts', async (t) => {
  // Null writes no model at all, so there isn't even a models folder to read.
  const empty = openRuntime(t, null)
  await assert.rejects(empty.acquire(), { message: LOCAL_RUNTIME_MESSAGES.notInstalled })
  const missing = openRuntime(t, 'x', { resolveCommand: () => null })
  await assert.rejects(missing.acquire(), { message: LOCAL_RUNTIME_MESSAGES.runtimeMissing })
  const small = openRuntime(t, 'x', { hardwareRefusal: async () => 'Too small.' })
  await assert.rejects(small.acquire(), { message: 'Too small.' })
  // Two ways to a manifest with a problem: a context size of 1 has to fail its check, and the
  // model file "x" is one byte long where the manifest says 2.
  for (const manifest of [{ contextSize: 1 }, { bytes: 2 }]) {
    const damaged = openRuntime(t, 'x', {}, manifest)
    await assert.rejects(damaged.acquire(), { message: LOCAL_RUNTIME_MESSAGES.modelDamaged })
  }
})

for (const killed of ['server', 'watchdog'] as const) {
  test(`a ${killed} that is killed is noticed, and the next request gets another server`, async (t) => {
    const runtime = openRuntime(t, 'Hello')
    const lease = await runtime.acquire()
    const pid = serverPid(lease)
    // The record holds the number of the server, not of its watchdog, which is found here as the
    // parent of the server.
    const watchdog = await readCommand('ps', ['-o', 'ppid=', '-p', String(pid)])
    process.kill(killed === 'server' ? pid : Number(watchdog), 'SIGKILL')
    await until(() => lease.stoppedUnexpectedly())
    // Matters most when the watchdog was killed: the server is then still alive, and the runtime
    // itself has to end it.
    await until(async () => (await processPath(pid)) === null)
    const next = await runtime.acquire()
    // A port may be given out again, so the token is what tells the new server from the old one.
    assert.notEqual(next.token, lease.token)
  })
}

test('no server outlives a back end that ends while it starts one', async (t) => {
  // The exits are spread from 0 to 200 ms after the first request to the server, so that they hit
  // different stages of the start.
  const ending = [0, 50, 100, 150, 200].map(async (ms) => {
    const { folder, backEnd } = spawnBackEnd(
      t,
      `runtime.warmUp()
       while (runtime.status().running === false && !launched) await new Promise(setImmediate)
       setTimeout(() => process.exit(), ${ms})`,
    )
    await once(backEnd, 'exit')
    // The model lies in this folder, so its path would show up among the arguments of a server
    // that was left.
    await until(async () => !(await readCommand('ps', ['-eo', 'args'])).includes(folder))
  })
  await Promise.all(ending)
})

test('no server outlives a back end that is killed, and a left one is ended at the next start', async (t) => {
  const { folder, backEnd } = spawnBackEnd(
    t,
    `await runtime.acquire()
     process.send('up')
     setInterval(() => {}, 1000)`,
  )
  // The message is sent after acquire has resolved, so the record can be read from here on.
  await once(backEnd, 'message')
  const pid = serverPid({ recordPath: join(folder, 'local-runtime.json') })
  // SIGKILL gives the back end no chance to stop its server, so the end has to come from outside
  // it.
  backEnd.kill('SIGKILL')
  await until(async () => (await processPath(pid)) === null)

  // Plays the process that was left. It echoes its input, which lets the test ask whether it is
  // still alive.
  const left = spawn(process.execPath, ['-e', 'process.stdin.pipe(process.stdout)'])
  const record = join(folder, 'local-runtime.json')
  // Its number was the server's before.
  const program = { command: '', args: [], exePath: '/bin/other' }
  const other = new LocalRuntime(depsFor(folder, { resolveCommand: () => program }))
  // The recorded path equals the program of this runtime, so the first comparison passes. The
  // process really runs Node, not /bin/other, so the second one must spare it.
  writeFileSync(record, JSON.stringify({ pid: left.pid, exePath: program.exePath }))
  await other.cleanupStale()
  left.stdin.write('still here')
  // If the process was ended after all, the exit wins the race and the next assertion fails,
  // instead of the test waiting for an echo that never comes.
  const [said] = await Promise.race([once(left.stdout, 'data'), once(left, 'exit')])
  assert.equal(String(said), 'still here')
  const runtime = new LocalRuntime(depsFor(folder, {}))
  // Now the recorded path is also the one that the process runs, so both comparisons pass and it
  // must be ended.
  writeFileSync(record, JSON.stringify({ pid: left.pid, exePath: process.execPath }))
  await runtime.cleanupStale()
  await once(left, 'exit')
  assert.ok(!existsSync(record))
})

test('no server stays once another computer has switched off all that asks it', async (t) => {
  // localModels is shared and isn't built from depsFor, so its server and hardware are set through
  // the environment.
  process.env.BRINDLEWICK_TEST_LOCAL_RUNTIME = SERVER
  process.env.BRINDLEWICK_TEST_HARDWARE = JSON.stringify({
    logicalProcessors: 8,
    totalMemoryGb: 32,
  })
  addModel(openTestLibrary(t), 'Hello')
  t.after(stopLocalModel)
  await prepareLocalModel()
  const isStopped = () => !localModels.status().running
  const lease = await localModels.acquire()
  lease.release()
  // The release alone must not end the server, or the wait below would prove nothing about the
  // settings.
  assert.ok(!isStopped())
  // Writes the row directly and then announces it, as happens when a change arrives from another
  // computer.
  writeSetting('features', { ...getSettings().features, aiAssist: false, chat: false })
  settingsSynced(new Set(['features']))
  await until(isStopped)
  // What was under way then may end later.
  const late = await localModels.acquire()
  late.release()
  await until(isStopped)
})

/** A process of its own that uses the runtime; `launched` is true once a server was asked for. */
function spawnBackEnd(t: TestContext, work: string) {
  const folder = makeModel(t, 'Hello')
  const script = join(folder, 'backEnd.ts')
  const runtimeFile = new URL('./LocalRuntime.ts', import.meta.url).href
  writeFileSync(
    script,
    `import { LocalRuntime } from ${JSON.stringify(runtimeFile)}
     const program = process.execPath
     let launched = false
     const runtime = new LocalRuntime({
       dataFolder: () => ${JSON.stringify(folder)},
       resolveCommand: () => ({ command: program, args: [${JSON.stringify(SERVER)}], exePath: program }),
       watchdog: { program, script: ${JSON.stringify(WATCHDOG)} },
       fetch: (...request) => { launched = true; return fetch(...request) },
       threads: async () => 1, hardwareRefusal: async () => null, idleMinutes: () => null,
     })
     ${work}`,
  )
  // The ipc channel gives the script its process.send, and the inherited outputs show its errors
  // in the test's own.
  const backEnd = spawn(process.execPath, [script], {
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
  })
  return { folder, backEnd }
}

function openRuntime(
  t: TestContext,
  behaviour: string | null,
  options: Partial<Options> = {},
  manifest = {},
) {
  const folder = makeModel(t, behaviour, manifest)
  const runtime = new LocalRuntime(depsFor(folder, options))
  t.after(() => runtime.stop())
  const recordPath = join(folder, 'local-runtime.json')
  // Adds the path to the lease object itself, not to a copy, so that a test can pass the lease
  // straight to serverPid.
  const acquire = async () => Object.assign(await runtime.acquire(), { recordPath })
  return {
    acquire,
    status: () => runtime.status(),
    warmUp: () => runtime.warmUp(),
    stop: () => runtime.stop(),
    idleSettingChanged: () => runtime.idleSettingChanged(),
  }
}

/**
 * The options are spread last, so whatever a test passes replaces the default here.
 */
function depsFor(folder: string, options: Partial<Options>): Options {
  const program = process.execPath
  return {
    dataFolder: () => folder,
    resolveCommand: () => ({ command: program, args: [SERVER], exePath: program }),
    watchdog: { program, script: WATCHDOG },
    fetch: loopbackFetch,
    threads: async () => 1,
    hardwareRefusal: async () => null,
    idleMinutes: () => null,
    ...options,
  }
}

function makeModel(t: TestContext, behaviour: string | null, manifest = {}): string {
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-'))
  t.after(() => rmSync(folder, { recursive: true, force: true }))
  if (behaviour !== null) addModel(folder, behaviour, manifest)
  return folder
}

/**
 * Makes version 1 of a model named m. Both files are needed for it to count as installed, and the
 * default manifest {} must be a usable one, since the tests that expect a running server start
 * from it.
 */
function addModel(folder: string, behaviour: string, manifest = {}) {
  mkdirSync(modelsDir(folder))
  writeFileSync(join(modelsDir(folder), 'm-1.json'), JSON.stringify(manifest))
  writeFileSync(join(modelsDir(folder), 'm-1.gguf'), behaviour)
}

function serverPid({ recordPath }: { recordPath: string }): number {
  return JSON.parse(readFileSync(recordPath, 'utf8')).pid
}

async function until(isTrue: () => boolean | Promise<boolean>) {
  // The condition is tried before the deadline is checked, so one that has just come true passes
  // even when the time is up.
  for (const deadline = Date.now() + PATIENCE_MS; !(await isTrue()); await sleep(20)) {
    assert.ok(Date.now() < deadline, 'it never came')
  }
}
