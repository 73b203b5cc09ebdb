/*
 * Checks that one copy at a time holds a data folder. The holder gets an object to release, a
 * start that handed over its arguments gets null, and one that gets no reply is rejected.
 * Callbacks that call assert.fail stand wherever no arguments may arrive.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { acquireSingleInstance } from './singleInstance.ts'

test('a second start hands over its arguments, and a killed holder blocks nobody', async (t) => {
  const dataFolder = mkdtempSync(join(tmpdir(), 'instance-'))
  t.after(() => rmSync(dataFolder, { recursive: true }))

  // The holder is a process of its own so that it can be killed without any cleanup. It prints
  // "ready" only once it holds the folder, so the second start can't come first.
  const source = `
    import { acquireSingleInstance } from ${JSON.stringify(import.meta.resolve('./singleInstance.ts'))}
    await acquireSingleInstance(${JSON.stringify(dataFolder)}, [], (args) => console.log(args.join('|')))
    console.log('ready')`
  const holder = spawn(process.execPath, ['--input-type=module', '-e', source])
  t.after(() => holder.kill('SIGKILL'))
  const lines = holder.stdout.setEncoding('utf8')
  assert.equal((await once(lines, 'data'))[0], 'ready\n')

  const socket = readFileSync(join(dataFolder, 'instance-address'), 'utf8')
  const link = 'brindlewick://prompt/a b'
  // The output is awaited from before the handover, since a line that arrives with no listener
  // would be lost. The space in the link shows that it stays one argument.
  const [said, second] = await Promise.all([
    once(lines, 'data'),
    acquireSingleInstance(dataFolder, ['--flag', link], () => assert.fail()),
  ])
  assert.equal(second, null)
  assert.equal(said[0], `--flag|${link}\n`)

  holder.kill('SIGKILL')
  await once(holder, 'exit')
  const next = await acquireSingleInstance(dataFolder, [], () => assert.fail())
  assert.ok(next)
  // The killed process could not remove its socket's folder, so this has to be gone through the
  // new start, before release is called.
  assert.ok(!existsSync(dirname(socket)), 'nothing of the killed one is left')
  next.release()
})

test('a start that comes while the other copy quits takes its place', async (t) => {
  const dataFolder = mkdtempSync(join(tmpdir(), 'instance-'))
  t.after(() => rmSync(dataFolder, { recursive: true }))
  const quitting = await acquireSingleInstance(dataFolder, [], () => assert.fail())
  assert.ok(quitting)
  quitting.stopListening()
  // Not awaited yet: the start has to begin while the folder is still held, and the release
  // follows on the next line.
  const start = acquireSingleInstance(dataFolder, ['--flag'], () => assert.fail())
  quitting.release()
  const next = await start
  assert.ok(next)
  next.release()
})

test('a start doesn’t wait for ever for a copy that stands still', async (t) => {
  const dataFolder = mkdtempSync(join(tmpdir(), 'instance-'))
  t.after(() => rmSync(dataFolder, { recursive: true }))
  const holder = await acquireSingleInstance(dataFolder, [], () => assert.fail())
  assert.ok(holder)
  const address = join(dataFolder, 'silent')
  // Accepts connections but never replies. The address file is pointed at it only once it listens,
  // so the start meets silence, not a refused connection.
  const silent = createServer().listen(address)
  t.after(() => {
    silent.close()
    holder.release()
  })
  await once(silent, 'listening')
  writeFileSync(join(dataFolder, 'instance-address'), address)
  await assert.rejects(
    acquireSingleInstance(dataFolder, [], () => assert.fail(), 50),
    /another copy is using it and does not answer/,
  )
})
