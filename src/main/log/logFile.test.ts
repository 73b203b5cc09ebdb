import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { PATIENCE_MS } from '../../../tests/support/patience.ts'
import { createDiagnosticsLog, type DiagnosticsLogOptions, type LogLevel } from './logFile.ts'

const TIME = new Date('2031-03-04T09:05:06.789Z')

function openLog(t: TestContext, options: Partial<DiagnosticsLogOptions> = {}) {
  const dir = mkdtempSync(join(tmpdir(), 'brindlewick-log-'))
  t.after(() => rmSync(dir, { recursive: true }))
  const log = createDiagnosticsLog({ dir, flushDelayMs: 0, now: () => TIME, ...options })
  return { log, dir, text: () => log.files().at(-1)?.text ?? '' }
}

test('a line has its time, level, source and message', (t) => {
  const { log, text } = openLog(t)
  log.write('info', 'app', 'one\r\ntwo')
  log.write('debug' as LogLevel, 'longer', 'x'.repeat(5000))
  assert.equal(
    text(),
    `2031-03-04T09:05:06.789Z INFO  app   one\n    two\n` +
      `2031-03-04T09:05:06.789Z ERROR longer ${'x'.repeat(4000)} [cut]\n`,
  )
})

test('what does not fit into the queue is counted', (t) => {
  const { log, text } = openLog(t)
  for (let line = 0; line <= 500; line++) log.write('info', 'app', `line ${line}`)
  const lines = text().trimEnd().split('\n')
  assert.equal(lines.length, 501)
  assert.match(lines[0], /WARN {2}log {3}1 earlier lines were left out$/)
  assert.match(lines[1], /line 1$/)
})

test('a full file becomes the previous one', (t) => {
  for (const [what, present, options, rotates] of [
    ['too many bytes', 'x'.repeat(95), { maxBytes: 100 }, true],
    ['too many lines', 'x\n'.repeat(9), { maxLines: 10 }, true],
    ['as many lines as may be', 'x\n'.repeat(8), { maxLines: 10 }, false],
  ] as const) {
    const { log, dir } = openLog(t, options)
    writeFileSync(join(dir, 'brindlewick.1.log'), 'old')
    writeFileSync(join(dir, 'brindlewick.log'), present)
    log.write('info', 'app', 'a')
    log.write('info', 'app', 'b')
    const [previous, current] = log.files()
    assert.equal(previous.text, rotates ? present : 'old', what)
    assert.equal(current.text.startsWith(present), !rotates, what)
  }
})

test('lines that cannot be written fail nobody, and later ones are written again', (t) => {
  const { log, dir, text } = openLog(t)
  rmSync(dir, { recursive: true })
  writeFileSync(dir, 'a file where the folder should be')
  log.write('info', 'app', 'lost')
  log.flush()
  rmSync(dir)
  log.write('info', 'app', 'kept')
  assert.match(text(), /^\S+ INFO {2}app {3}kept\n$/)
})

test('a redaction input that cannot be read leaves the built-in patterns at work', (t) => {
  const { log, text } = openLog(t, {
    redaction: () => {
      throw new Error('no database')
    },
  })
  log.write('info', 'app', 'password=abc')
  assert.match(text(), /password=\[removed\]\n$/)
})

test('lines reach the disk by themselves', async (t) => {
  const { log, dir } = openLog(t, { flushDelayMs: 1 })
  log.write('info', 'app', 'soon')
  const onDisk = () => readFileSync(join(dir, 'brindlewick.log'), 'utf8')
  await t.waitFor(() => assert.match(onDisk(), /soon/), { timeout: PATIENCE_MS })
})
