/*
 * Pins down which member list files, library files and folder paths are accepted, and which near
 * misses are refused. The first three tests parse one example record under its right path, then
 * compare its hash, open its private part, or spoil its name or text. The library file is built
 * and signed here with fresh keys instead.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { before, test } from 'node:test'
import { decryptPrivate, privateAad } from '../members/privatePart.ts'
import { hashHex, initSodium, signValue } from './crypto.ts'
import { FORMAT, identityPublic } from './ids.ts'
import { newPersonKeys } from './keys.ts'
import { isKnownPath } from './layout.ts'
import { verifyLibraryFile } from './libraryFile.ts'
import { parseRecordFile, recordFileBytes, recordPath, versionHash } from './records.ts'

const EXAMPLE = readFileSync(new URL('exampleRecord.json', import.meta.url))
/**
 * Six digits of the version, then the first 8 hex digits of the record's hash; `parseRecordFile`
 * compares both with the content.
 */
const PATH = 'record/000001-1ef5ed4a.json'

before(initSodium)

test('the hash of a record is fixed, however its file is written', () => {
  const file = parseRecordFile(PATH, EXAMPLE)!
  assert.equal(file.hash, '1ef5ed4afa06087a01e8a04b4a4ef694922ae9c47abfe9731f0be5da45f3c452')
  assert.equal(recordPath(file.record), PATH)
  const bytes = recordFileBytes(file.record)
  // The example is laid out differently from the canonical text, so equal hashes show that the
  // parsed value is hashed and not the file's bytes.
  assert.notEqual(bytes.length, EXAMPLE.length)
  assert.equal(parseRecordFile(PATH, bytes)?.hash, file.hash)
})

test('the private part is bound to every clear field', () => {
  const { record } = parseRecordFile(PATH, EXAMPLE)!
  const key = Uint8Array.from({ length: 32 }, (_, index) => index)
  const aadHash = 'b42d08938f69997d34428f73af655dde2f882ec5454349dca10f6c27a0da940b'
  assert.equal(hashHex(privateAad(record)), aadHash)
  assert.equal(decryptPrivate(record, key)?.libraryName, 'Team “é”')
  // Ciphertext and key are unchanged here: the altered clear field changes the associated data,
  // and that alone makes decryption fail.
  assert.equal(decryptPrivate({ ...record, primaryOwner: 'm2' }, key), null)
  assert.equal(decryptPrivate(record, key.toReversed()), null)
})

test('a file that isn’t what its name says is no record', () => {
  const { record } = parseRecordFile(PATH, EXAMPLE)!
  const hash = versionHash(record).slice(0, 8)
  // In the first two rows the hash is right: one names version 2 for a record of version 1, the
  // other leaves out the padding, which the name's pattern refuses. Later rows keep the right path
  // and spoil the text, among them with half a surrogate pair, which has to give null and not
  // throw.
  for (const [path, text] of [
    [`record/000002-${hash}.json`, EXAMPLE.toString()],
    [`record/1-${hash}.json`, EXAMPLE.toString()],
    ['record/000001-00000000.json', EXAMPLE.toString()],
    [PATH, EXAMPLE.toString().replace('"m1"', '"m2"')],
    [PATH, `[${EXAMPLE}]`],
    [PATH, 'null'],
    [PATH, EXAMPLE.toString().replace('"m1"', '"\\ud83d"')],
    [PATH, EXAMPLE.subarray(0, -9).toString()],
  ]) {
    assert.equal(parseRecordFile(path, Buffer.from(text)), null, `${path} ${text.slice(0, 20)}`)
  }
})

test('a library file counts with its creator’s signature alone', () => {
  const creator = newPersonKeys()
  const { personId, signingPublicKey } = identityPublic(creator)
  const file = {
    format: FORMAT,
    kind: 'library',
    libraryId: 'L',
    createdAt: '2031-01-09T10:11:12.345Z',
    creator: { personId, signingPublicKey },
    minReader: 1,
  }
  // The byte-order mark and the line feed around the text must do no harm. With other `keys`, the
  // file still names `creator` but somebody else has signed it.
  const bytes = (value: object, keys = creator) =>
    Buffer.from(`\uFEFF${JSON.stringify(signValue(value, keys.signPrivateKey))}\n`)

  assert.equal(verifyLibraryFile(bytes(file))?.libraryId, 'L')
  assert.equal(verifyLibraryFile(bytes(file), 'L')?.libraryId, 'L')
  assert.equal(verifyLibraryFile(bytes(file), 'M'), null)
  assert.equal(verifyLibraryFile(bytes(file, newPersonKeys())), null)
  assert.equal(verifyLibraryFile(Buffer.from(JSON.stringify(file))), null)
  const stranger = identityPublic(newPersonKeys())
  // The creator's own key signs each of these, so it is the content that gets them refused, such
  // as a person id that belongs to another key.
  for (const odd of [
    { ...file, creator: { ...file.creator, personId: stranger.personId } },
    { ...file, creator: null },
    { ...file, libraryId: 7 },
    { ...file, kind: 'record' },
  ]) {
    assert.equal(verifyLibraryFile(bytes(odd)), null)
  }
})

test('only names that the application gives are known in a folder', () => {
  const id = 'ab'.repeat(16)
  for (const path of [
    'library.json',
    'record/000007-0a1b2c3d.json',
    `requests/${id}.json`,
    `vouchers/${id}-${id}.json`,
    `vouchers/${id}-${id}.identity.json`,
    `pages/${id}/2031-01-09-0042.page`,
    '.tmp/anything',
  ]) {
    assert.equal(isKnownPath(path), true, path)
  }
  // Each is close to a known name: other case, a digit too few or too many, a line feed at the
  // end, or a folder left out.
  for (const path of [
    'Library.json',
    'record/000007-0A1B2C3D.json',
    'record/00007-0a1b2c3d.json',
    'record/0000007-0a1b2c3d.json',
    'record/000007-0a1b2c3d.JSON',
    'record/000007-0a1b2c3d.json\n',
    `pages/${id}/2031-1-9-42.page`,
    'pages/2031-01-09-0042.page',
    '.tmp',
  ]) {
    assert.equal(isKnownPath(path), false, path)
  }
})
