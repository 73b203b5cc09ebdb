/*
 * Wraps and unwraps texts with the key kept under a temporary state folder, or in the system's
 * keystore where that works. The first checks hold for both places. The rest needs the key file,
 * and its steps build on each other: the file is looked at, removed, made again and at last
 * emptied.
 */
import assert from 'node:assert/strict'
import { cpSync, mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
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
  // A second keystore has nothing in memory, so the key must come from where the first one stored
  // it.
  assert.equal(openKeystore({ XDG_STATE_HOME: home }).unwrap(wrapped), 'schlüssel')

  assert.throws(() => keystore.unwrap(Buffer.concat([Buffer.from('BWX9'), wrapped.subarray(4)])))
  const changed = Buffer.from(wrapped)
  // One flipped bit in the sealed text is enough for the GCM tag not to match.
  changed[changed.length - 1] ^= 1
  assert.throws(() => keystore.unwrap(changed))

  if (wrapped.subarray(0, 4).toString() !== 'BWF1') return // the system's own keystore took it
  const bySystem = Buffer.concat([Buffer.from('BWK1'), wrapped.subarray(4)])
  assert.throws(() => keystore.unwrap(bySystem), /may be locked/)
  const keyFile = join(home, 'brindlewick', 'account-key')
  assert.equal(statSync(keyFile).mode & 0o777, 0o600)
  const otherHome = join(home, 'other')
  const other = openKeystore({ XDG_STATE_HOME: otherHome })
  assert.ok(other.canEncrypt())
  assert.throws(
    () => other.unwrap(wrapped),
    /other.brindlewick.account-key is not on this computer/,
  )
  // A failed unwrap must not make a new key file, which would take the place of the lost one.
  assert.deepEqual(readdirSync(join(otherHome, 'brindlewick')), [], 'the old one may come back')

  // What is wrapped after the file was lost opens together with what was wrapped before.
  rmSync(keyFile)
  // The keystore still remembers the 32 bytes it read and writes them again, so both texts share
  // one key.
  const later = keystore.wrap('later')
  const opened = [wrapped, later].map(openKeystore({ XDG_STATE_HOME: home }).unwrap)
  assert.deepEqual(opened, ['schlüssel', 'later'])
  cpSync(keyFile, join(home, 'copy'))
  // An empty file counts as damaged, not as missing: its length is 0 instead of 32.
  writeFileSync(keyFile, '')
  assert.throws(() => keystore.unwrap(wrapped), /damaged/)
})
