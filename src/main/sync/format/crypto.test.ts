// Needs a process of its own: the library isn't ready yet.

import assert from 'node:assert/strict'
import { test } from 'node:test'
import { approvalCode } from '../../../shared/approvalCode.ts'
import { MalformedError } from './canonical.ts'
import {
  b64,
  fromB64,
  hashHex,
  initSodium,
  openSealed,
  sealTo,
  signValue,
  verify,
  verifyValue,
} from './crypto.ts'
import { deviceIdBinds, deviceIdOf, personIdBinds, personIdOf } from './ids.ts'
import { newPersonKeys } from './keys.ts'

test('nothing passes for checked before the library is ready', async () => {
  const notReady = /^Error: libsodium is not ready: call initSodium\(\) first\.$/
  assert.throws(() => verify('', new Uint8Array(), new Uint8Array(32)), notReady)
  assert.throws(() => verifyValue({}, new Uint8Array(32)), notReady)
  await initSodium()
  assert.equal(verify('', new Uint8Array(), new Uint8Array(32)), false)
})

test('base64 may lack its padding, and nothing else', () => {
  for (const text of ['QQ', 'QQ=', 'QQ==']) assert.deepEqual([...fromB64(text)], [65])
  assert.deepEqual([...fromB64('QUJDR')], [65, 66, 67])
  assert.equal(fromB64('').length, 0)
  for (const text of ['QQ=A', 'Q Q', 'Q-', 'Q_', 'QQ===', 'QQ\n', 7, null]) {
    assert.throws(() => fromB64(text), new MalformedError('Not base64.'))
  }
})

test('a signature holds for the value, however it is written, and for nothing else', async () => {
  await initSodium()
  const [person, other] = [newPersonKeys(), newPersonKeys()]
  const signed = signValue({ b: 'é', a: { y: 1, x: undefined } }, person.signPrivateKey)
  const { signature } = signed
  const stored = JSON.parse(`{ "signature": "${signature}", "a": { "y": 1 },\n "b": "é" }`)

  assert.equal(verifyValue(stored, person.signPublicKey), true)
  assert.equal(verifyValue(stored, other.signPublicKey), false)
  for (const forged of [
    { ...stored, b: 'e' },
    { ...stored, c: null },
    { ...stored, signature: b64(fromB64(signature).slice(1)) },
    { ...stored, signature: undefined },
    { ...stored, signature: [signature] },
    { ...stored, signature: signature.replace(/=+$/, '') },
    { ...stored, b: '\ud83d' },
  ]) {
    assert.equal(verifyValue(forged, person.signPublicKey), false)
  }
  assert.equal(verifyValue(stored, new Uint8Array(33)), false)
})

test('a sealed box opens for its recipient alone', async () => {
  await initSodium()
  const [person, other] = [newPersonKeys(), newPersonKeys()]
  const sealed = sealTo(Buffer.from('key'), person.boxPublicKey)
  assert.equal(Buffer.from(openSealed(sealed, person)!).toString(), 'key')
  assert.equal(openSealed(sealed, other), null)
  assert.equal(openSealed('no base64', person), null)
})

test('an id is the hash of its key, and binds to no other', async () => {
  await initSodium()
  const key = Buffer.from('d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a', 'hex')
  const hash = '7849ac3049680be1ef762efe0d36e017'
  assert.equal(hashHex(key).length, 64)
  assert.equal(deviceIdOf(key), hash)
  assert.equal(approvalCode(personIdOf(key)), '7849 AC30 4968 0BE1 EF76 2EFE 0D36 E017')
  assert.equal(approvalCode(''), '')

  assert.equal(deviceIdBinds(hash, b64(key)), true)
  assert.equal(personIdBinds(personIdOf(key), b64(key)), true)
  const longer = Buffer.concat([key, key.subarray(0, 1)])
  for (const [id, text] of [
    [hash.toUpperCase(), b64(key)],
    [hash, b64(key.subarray(1))],
    [deviceIdOf(longer), b64(longer)],
    [hash, `${b64(key)}-`],
    [hash, undefined],
    [undefined, b64(key)],
  ]) {
    assert.equal(deviceIdBinds(id, text), false)
  }
})
