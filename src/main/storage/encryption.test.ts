/*
 * Checks the stored form of texts and files, the care taken of the content key, and the encryption
 * of what was once stored in plain. The key is held in memory for the whole process, so
 * `forgetContentKey` followed by `initContentKey` plays a new start of the program. Changed copies
 * of `testKeystore` play keystores that fail, and removing the mark from the settings makes the
 * migration run again.
 */
import assert from 'node:assert/strict'
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { closeDb, getDb } from './database.ts'
import { migrateContentEncryption } from './encryptExisting.ts'
import {
  contentKeyGeneration,
  decryptBuffer,
  decryptString,
  encryptBuffer,
  encryptNullable,
  encryptString,
  forgetContentKey,
  initContentKey,
} from './encryption.ts'
import { attachmentsDir } from './files.ts'
import { openTestFolder, openTestLibrary, testKeystore } from './testLibrary.ts'

test('a text comes back from its stored form, and from nothing that was altered', (t) => {
  openTestLibrary(t)
  const stored = encryptString('Grüße 👋')
  assert.match(stored, /^enc:v1:[A-Za-z0-9+/]+=*$/)
  // The same text is stored differently each time, so stored forms can't be compared to find equal
  // texts.
  assert.notEqual(encryptString('Grüße 👋'), stored)
  assert.equal(decryptString(stored), 'Grüße 👋')
  assert.equal(encryptString('').length, 'enc:v1:'.length + 40)
  assert.equal(decryptString(encryptString('')), '')

  // Picks a letter that surely differs from the one there. Position 30 lies behind the prefix of 7
  // characters, so the encrypted part is what changes.
  const altered = stored[30] === 'A' ? 'B' : 'A'
  assert.throws(() => decryptString(stored.slice(0, 30) + altered + stored.slice(31)))
  // The prefix is right, but "AAAA" holds just 3 bytes.
  assert.throws(() => decryptString('enc:v1:AAAA'))
})

// Opens no library, and so relies on the key of the test before having been forgotten at its end.
test('without a key, plain texts are read and nothing is stored', () => {
  assert.equal(decryptString('older than the encryption'), 'older than the encryption')
  assert.equal(encryptNullable(null), null)
  assert.throws(() => encryptString('text'), /Content key not initialized/)
})

test('the key is made once and opens the same texts at every start', (t) => {
  const folder = openTestFolder(t)
  initContentKey(testKeystore)
  const stored = encryptString('text')
  const generation = contentKeyGeneration()
  forgetContentKey()
  initContentKey(testKeystore)
  assert.equal(decryptString(stored), 'text')
  // Forgetting and loading count as one step together, even though the key is the same.
  assert.equal(contentKeyGeneration(), generation + 1)
  assert.deepEqual(readdirSync(folder), ['content-key.enc'])
})

const refusing = { ...testKeystore, canEncrypt: () => false }
/**
 * Wraps without complaint but doesn't give back what it was given, which shows only when the
 * result is unwrapped as a trial.
 */
const forgetful = { ...testKeystore, unwrap: () => '' }
const ofAnotherAccount = {
  ...testKeystore,
  unwrap: () => {
    throw new Error('wrong account')
  },
}
/**
 * Proper Base64, so that only the length can be wrong.
 */
const shortKey = Buffer.alloc(31).toString('base64')

// Where the third entry is null, no key file exists beforehand, and none may be there afterwards.
for (const [what, keystore, keyFile, message] of [
  ['no keystore', refusing, null, /^Content encryption unavailable: .* unencrypted storage\.$/],
  ['no keystore for a key', refusing, 'wrapped', /^Content encryption unavailable: /],
  ['a keystore that only pretends', forgetful, null, /^Content encryption unavailable: /],
  [
    'the key of another account',
    ofAnotherAccount,
    'wrapped',
    /cannot be unwrapped on this machine/,
  ],
  ['a key that is too short', testKeystore, shortKey, /is corrupt \(wrong length\)\.$/],
] as const) {
  test(`${what}: no key is used, made or changed`, (t) => {
    const folder = openTestFolder(t)
    const path = join(folder, 'content-key.enc')
    if (keyFile) writeFileSync(path, keyFile)
    assert.throws(() => initContentKey(keystore), { message })
    assert.throws(() => encryptString('text'), /not initialized/)
    assert.deepEqual(readdirSync(folder), keyFile ? ['content-key.enc'] : [])
    // A key that can't be used now may still open the library elsewhere, so its file must stay as
    // it is.
    if (keyFile) assert.equal(readFileSync(path, 'utf8'), keyFile)
  })
}

test('a lost key file is asked for, never replaced, once there is a library', (t) => {
  const folder = openTestLibrary(t)
  const path = join(folder, 'content-key.enc')
  const key = readFileSync(path)
  // Closing leaves the database file in the folder, and that is what forbids making a new key.
  closeDb()
  forgetContentKey()
  rmSync(path)
  assert.throws(() => initContentKey(testKeystore), {
    message: `Brindlewick's content key is missing at ${path}. Put the file back to open your library.`,
  })
  assert.equal(existsSync(path), false)
  writeFileSync(path, key)
  initContentKey(testKeystore)
})

test('what older versions stored in plain is encrypted once', (t) => {
  openTestLibrary(t)
  const db = getDb()
  // Without its mark, the library counts as one that was never migrated.
  const mark = "DELETE FROM settings WHERE key = 'internal:contentEncryptionMigrated'"
  const read = () => db.prepare('SELECT content FROM notes').get()?.content as string
  db.exec(`${mark};
    INSERT INTO notes (id, entity_type, entity_id, content, created_at, updated_at)
    VALUES ('n', 'block', 'b', 'plain', '', '')`)
  migrateContentEncryption(db)
  const stored = read()
  assert.match(stored, /^enc:v1:/)
  assert.equal(decryptString(stored), 'plain')

  db.exec(mark)
  migrateContentEncryption(db)
  // The second run really went through the rows, as the mark was gone. Had it encrypted the text
  // again, the stored form would differ.
  assert.equal(read(), stored)
})

test('attachments are encrypted whole, whatever an interrupted run left', (t) => {
  openTestLibrary(t)
  const db = getDb()
  const folder = attachmentsDir()
  const whole = encryptBuffer(Buffer.from('whole'))
  // Each name stands for a moment at which a run can break off: before it began, while writing,
  // before the plain file was deleted, and before the row was corrected.
  const files = {
    'plain.txt': 'plain',
    'half.txt': 'half',
    'half.txt.enc': whole.subarray(0, 30),
    'both.txt': 'whole',
    'both.txt.enc': whole,
    'moved.txt.enc': whole,
  }
  for (const [name, bytes] of Object.entries(files)) writeFileSync(join(folder, name), bytes)
  // `?1` is used twice, so that the id of a row tells which file it began with.
  const add = db.prepare(`
    INSERT INTO expected_outputs (id, entity_type, entity_id, attachment_path, created_at)
    VALUES (?1, 'block', 'b', ?1, '')`)
  for (const name of ['plain.txt', 'half.txt', 'both.txt', 'moved.txt', 'lost.txt']) add.run(name)
  db.exec("DELETE FROM settings WHERE key = 'internal:contentEncryptionMigrated'")

  migrateContentEncryption(db)
  // Decrypting everything in the folder also proves that no plain file is left: it would appear
  // under its old name.
  const texts = readdirSync(folder).map((name) => {
    return [name, decryptBuffer(readFileSync(join(folder, name))).toString()]
  })
  assert.deepEqual(Object.fromEntries(texts), {
    'plain.txt.enc': 'plain',
    'half.txt.enc': 'half',
    'both.txt.enc': 'whole',
    'moved.txt.enc': 'whole',
  })
  // "lost.txt" has neither a plain nor an encrypted file, so its row keeps the old path while the
  // others move on.
  const lost = db.prepare("SELECT id FROM expected_outputs WHERE attachment_path NOT LIKE '%.enc'")
  assert.deepEqual(
    lost.all().map((row) => row.id),
    ['lost.txt'],
  )
})
