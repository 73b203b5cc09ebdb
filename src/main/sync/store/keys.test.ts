/*
 * These tests follow key files through their life on disk: absent, made at first need, damaged,
 * put aside and replaced. Device keys are kept in memory once loaded, so the tests discard them to
 * get back to the disk. Unreadable device keys throw, whereas unreadable person keys come back as
 * null.
 */
import assert from 'node:assert/strict'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { createBlock } from '../../library/blocks/blocks.ts'
import { getDb } from '../../storage/database.ts'
import { thisDeviceId } from '../../storage/device.ts'
import { testKeystore } from '../../storage/testLibrary.ts'
import { identityPublic } from '../format/ids.ts'
import { encodeKeys, newPersonKeys, personKeysText } from '../format/keys.ts'
import { openTestSync } from '../testHost.ts'
import { discardDeviceKeys, ensureDeviceKeys, loadDeviceKeys } from './deviceKeys.ts'
import {
  loadPersonKeys,
  readPersonPublic,
  readPublicName,
  savePersonKeys,
  writePersonPublic,
} from './personKeys.ts'

test('a computer has keys from their first need on, and its work bears their id', async (t) => {
  const folder = await openTestSync(t)
  const db = getDb()
  const block = createBlock({ name: 'A', type: 'x', content: '' })
  const author = () => db.prepare('SELECT updated_by FROM blocks WHERE id = ?').get(block.id)
  // Asking for keys makes none: the block above was stamped with the id that the computer had
  // without them.
  assert.equal(loadDeviceKeys(), null)
  assert.equal(existsSync(join(folder, 'device-keys.enc')), false)

  const keys = ensureDeviceKeys(db)
  assert.equal(thisDeviceId(db), keys.deviceId)
  // Rows of node:sqlite have no prototype, which strict deepEqual would count as a difference; the
  // spread makes a plain object.
  assert.deepEqual({ ...author() }, { updated_by: keys.deviceId })
  // The very same object, since the second call is answered from memory.
  assert.equal(ensureDeviceKeys(db), keys)

  discardDeviceKeys()
  const others = ensureDeviceKeys(db)
  assert.notEqual(others.deviceId, keys.deviceId)
  // The stamps move on from whatever id this_device held, so a second change of keys carries the
  // block along as well.
  assert.deepEqual({ ...author() }, { updated_by: others.deviceId })
  // Changing the stamps must not queue the rows as changes to be synced.
  assert.equal(db.prepare('SELECT count(*) AS n FROM sync_outbox').get()!.n, 0)
})

test('keys that can’t be read are refused, and put aside where no library counts on them', async (t) => {
  const unwrap = (bytes: Buffer) =>
    bytes.toString() === 'wrapped elsewhere' ? assert.fail() : bytes.toString()
  const folder = await openTestSync(t, { keystore: { ...testKeystore, unwrap } })
  const path = join(folder, 'device-keys.enc')
  const halfAKey = { ...encodeKeys(newPersonKeys()), boxPrivateKey: 'AAAA' }
  // The first case fails at unwrapping, the other two unwrap well and fail at decoding.
  for (const [stored, message] of [
    [
      'wrapped elsewhere',
      /^AppError: Brindlewick's device keys can't be unwrapped on this machine/,
    ],
    ['{"signPublicKey":""}', /device-keys\.enc are damaged/],
    [JSON.stringify(halfAKey), /device-keys\.enc are damaged/],
  ] as const) {
    writeFileSync(path, stored)
    assert.throws(loadDeviceKeys, message)
    // Loading alone never touches the bad file; only ensureDeviceKeys moves it.
    assert.equal(readFileSync(path, 'utf8'), stored)
    assert.equal(ensureDeviceKeys(getDb()).deviceId, thisDeviceId(getDb()))
    assert.equal(readFileSync(`${path}.unreadable`, 'utf8'), stored)
    // Without this the new keys would stay in memory for the same path, and the next round's bad
    // file would never be read.
    discardDeviceKeys()
  }
})

test('the person’s keys are read anew each time, and absent when they can’t be', async (t) => {
  const folder = await openTestSync(t)
  const person = newPersonKeys()
  assert.equal(loadPersonKeys(), null)
  writePersonPublic(identityPublic(newPersonKeys()), 'Ana')
  savePersonKeys(person)
  // Saving the keys also corrects the public file, which held another person's, but keeps the name
  // in it.
  assert.deepEqual(readPersonPublic(), identityPublic(person))
  assert.equal(readPublicName(), 'Ana')
  assert.equal(personKeysText(loadPersonKeys()!), personKeysText(person))

  const path = join(folder, 'person-keys.enc')
  // Cutting off the first 9 bytes makes the file unreadable. The keys were loaded just before, so
  // a copy kept in memory would show here.
  writeFileSync(path, readFileSync(path).subarray(9))
  writeFileSync(join(folder, 'person-public.json'), 'null')
  assert.deepEqual([loadPersonKeys(), readPersonPublic(), readPublicName()], [null, null, ''])
})
