import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'

test('the installed log notes what the console says and what nobody caught', (t) => {
  const dir = mkdtempSync(join(tmpdir(), 'brindlewick-log-'))
  t.after(() => rmSync(dir, { recursive: true }))
  const script = `
    import { installDiagnosticsLog, logDiagnosticsEvent } from '${import.meta.resolve('./log.ts')}'
    logDiagnosticsEvent('info', 'app', 'too early')
    const redaction = () => { console.warn('asked while writing'); return {} }
    installDiagnosticsLog({ dir: ${JSON.stringify(dir)}, redaction })
    console.warn('%d apples', 3, 'left')
    Promise.reject(new Error('out of pears'))
    setTimeout(() => { throw new Error('out of plums') })`
  const args = ['--input-type=module', '--eval', script]
  const { status, stderr } = spawnSync(process.execPath, args, { encoding: 'utf8' })

  assert.equal(status, 1)
  assert.match(stderr, /3 apples left\nasked while writing/)
  const log = readFileSync(join(dir, 'logs', 'brindlewick.log'), 'utf8')
  const [first, ...later] = log.split('\n')
  assert.match(first, /WARN {2}main {2}3 apples left$/)
  const [promise, error] = later.filter((line) => /^\S+ ERROR/.test(line))
  assert.match(promise, /main {2}A promise failed and nothing handled it: Error: out of pears$/)
  assert.match(error, /main {2}An error nothing caught: Error: out of plums$/)
})
