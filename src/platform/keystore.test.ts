import assert from 'node:assert/strict'
import { cpSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { openKeystore } from './keystore.ts'

test('a wrapped text opens again, and only with the key of its account', (t) => {
  const home = mkdtempSync(join(tmpdir(), 'keystore-'))
  t.after(() => rmSync(home, { recursive: true }))
  t.mock.method(console, 'warn', () => {})

  const keystore = openKeystore({ XDG_STATE_HOME: home })
  assert.ok(keystore.canEncrypt())
  const wrapped = keystore.wrap('schlüssel')
  assert.equal(wrapped.includes('schl'), false)
  assert.equal(openKeystore({ XDG_STATE_HOME: home }).unwrap(wrapped), 'schlüssel')

  assert.throws(() => keystore.unwrap(Buffer.concat([Buffer.from('BWX9'), wrapped.subarray(4)])))
  const changed = Buffer.from(wrapped)
  changed[changed.length - 1] ^= 1
  assert.throws(() => keystore.unwrap(changed))

  if (wrapped.subarray(0, 4).toString() !== 'BWF1') return // the system's own keystore took it
  const keyFile = join(home, 'brindlewick', 'account-key')
  assert.equal(statSync(keyFile).mode & 0o777, 0o600)
  const other = openKeystore({ XDG_STATE_HOME: join(home, 'other') })
  assert.throws(() => other.unwrap(wrapped), /not on this computer/)
  cpSync(keyFile, join(home, 'copy'))
  writeFileSync(keyFile, '')
  assert.throws(() => keystore.unwrap(wrapped), /damaged/)
})
