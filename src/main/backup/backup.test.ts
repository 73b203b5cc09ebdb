/*
 * Writes real backups into temporary folders, then lists, opens, restores and damages them, and
 * checks the codes of the refusals. Nearly every test begins with openWithFolder, which builds on
 * openComputer; calling either again within a test swaps the database for that of another
 * computer, while the folder of the first stays on disk. The open database, the content key and
 * the waiting changes belong to the whole process, so the tests count on running one after
 * another. Two tables near the end check when a backup is due and which time a file name tells.
 */
import assert from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import files from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { exportText, fillLibrary, sealedColumns } from '../bundles/testBundles.ts'
import { dataFolder } from '../dataFolder.ts'
import { getBlocks } from '../library/blocks/blocks.ts'
import { closeDb, getDb } from '../storage/database.ts'
import { forgetContentKey } from '../storage/encryption.ts'
import { attachmentsDir, dbFilePath } from '../storage/files.ts'
import { createLibrary, listLibraries } from '../storage/libraries.ts'
import { fromB64, na } from '../sync/format/crypto.ts'
import { newPersonKeys } from '../sync/format/keys.ts'
import { makeRecoveryKit } from '../sync/format/kits.ts'
import { installSyncIdentitySetup } from '../sync/store/identity.ts'
import { takePendingKit } from '../sync/store/pendingKit.ts'
import { loadPersonKeys, savePersonKeys } from '../sync/store/personKeys.ts'
import { openTestSync } from '../sync/testHost.ts'
import { BACKUP_MESSAGES } from './backupError.ts'
import { type BackupConfig, readBackupConfig, writeBackupConfig } from './config.ts'
import { openBackupContents } from './contents.ts'
import { backupFileName, parseBackupFileName } from './fileNames.ts'
import { listBackups } from './listing.ts'
import { backupNotifications } from './notice.ts'
import { restoreFromBackup } from './restore.ts'
import { getBackupStatus, runBackup } from './run.ts'
import { backupIsDue, runDueBackup } from './schedule.ts'
import { updateBackupSettings } from './settings.ts'
import { forgetBackupChanges, hasBackupChanges, noteBackupChange } from './work.ts'

// Plays three computers in turn: the first only yields a kit with foreign keys, the second writes
// the backup, and the third has no keys at all until the right kit opens the file.
test('a backup opens on a computer that has only the folder and the kit', async (t) => {
  await openWithFolder(t)
  const othersKit = takePendingKit()!
  const folder = await openWithFolder(t)
  fillLibrary()
  const sealed = sealedColumns()
  const team = createLibrary({ name: 'Team' })
  fillLibrary(team.id)
  const others = createLibrary({ name: 'Only read here' })
  // A reader isn't the owner, so this library must stay out of the backup; that is why only two
  // are expected below.
  getDb().prepare("UPDATE libraries SET role = 'reader' WHERE id = ?").run(others.id)
  const personal = await exportText()
  const { fileName } = await runBackup()
  const kit = takePendingKit()!

  await openComputer(t)
  const [listed] = await listBackups(folder)
  // The new computer got a device id of its own, so the file counts as another's, and without keys
  // it asks for a kit.
  assert.deepEqual(
    [listed?.fileName, listed?.thisDevice, listed?.needsKit],
    [fileName, false, true],
  )
  const place = { folder, fileName: String(fileName) }
  // Both refusals are tried before the right kit is used. That one leaves its keys on the
  // computer, after which KIT_NEEDED could no longer come up. The check for null shows that a
  // wrong kit leaves nothing behind.
  await assert.rejects(openBackupContents(place), { code: 'KIT_NEEDED' })
  await assert.rejects(openBackupContents({ ...place, kit: othersKit }), { code: 'WRONG_KIT' })
  assert.equal(loadPersonKeys(), null)
  const contents = await openBackupContents({ ...place, kit })
  assert.deepEqual(
    contents.libraries.map(({ name, counts }) => [name, counts]),
    [
      ['Personal library', { blocks: 2, prompts: 5 }],
      ['Team', { blocks: 2, prompts: 5 }],
    ],
  )
  // From then on this computer has the person's keys.
  const restored = await restoreFromBackup({ ...place, libraryId: team.id })
  assert.deepEqual([restored.name, restored.counts.prompts], ['Team (restored)', 5])
  await restoreFromBackup({ ...place, libraryId: 'local' })
  assert.equal(getBlocks().length, 2)
  const itemsOf = (text: string) => JSON.parse(text).prompts
  assert.deepEqual(itemsOf(await exportText()), itemsOf(personal))
  assert.deepEqual(sealedColumns(), sealed)
  await assert.rejects(restoreFromBackup({ ...place, libraryId: 'x' }), {
    code: 'LIBRARY_NOT_IN_BACKUP',
  })
})

test('a team library is restored as a whole, or not at all', async (t) => {
  const folder = await openWithFolder(t)
  const team = createLibrary({ name: 'Team' })
  fillLibrary(team.id)
  const fileName = String((await runBackup()).fileName)
  const before = listLibraries()
  // ABORT undoes only the statement that failed. A library row written earlier in the restore
  // would therefore still be listed, unless the restore itself takes it back.
  getDb().exec(`CREATE TEMP TRIGGER stop BEFORE INSERT ON main.prompts
    BEGIN SELECT raise(ABORT, 'half-way'); END`)
  await assert.rejects(restoreFromBackup({ folder, fileName, libraryId: team.id }), /half-way/)
  assert.deepEqual(listLibraries(), before)
})

test('another person’s backup opens with their kit, and leaves this person’s keys', async (t) => {
  const folder = await openWithFolder(t)
  const fileName = String((await runBackup()).fileName)
  const kit = takePendingKit()!
  // Unlike the third computer of the first test, this one has keys already, and opening with a
  // foreign kit must not replace them.
  await openWithFolder(t)
  const { personId } = loadPersonKeys()!
  assert.equal((await openBackupContents({ folder, fileName, kit })).libraries.length, 1)
  assert.equal(loadPersonKeys()?.personId, personId)
})

test('the file is what the format says, and any change of it is noticed', async (t) => {
  const folder = await openWithFolder(t)
  fillLibrary()
  const fileName = String((await runBackup()).fileName)
  const path = join(folder, fileName)
  const bytes = readFileSync(path)
  // The length of the header stands in bytes 9 to 12, and the header follows from 13. With a
  // header of 300 bytes the nonce fills bytes 313 to 336, and the sealed contents begin at 337.
  const length = bytes.readUInt32BE(9)
  const header = bytes.subarray(13, 13 + length)
  const nonce = bytes.subarray(13 + length, 37 + length)
  const person = loadPersonKeys()!
  const { sealedKey } = JSON.parse(header.toString())
  // The key of the contents is itself sealed to the person's public key, so only the matching
  // private key gets it back.
  const key = na().crypto_box_seal_open(
    fromB64(sealedKey),
    person.boxPublicKey,
    person.boxPrivateKey,
  )
  // The header goes in as additional data: it stays readable without a key, yet a change of it
  // makes the decryption fail.
  const packed = na().crypto_aead_xchacha20poly1305_ietf_decrypt(
    null,
    bytes.subarray(37 + length),
    header,
    nonce,
    key,
  )
  // The two bytes with which gzip data begins: the contents are packed first and sealed
  // afterwards.
  assert.deepEqual([...packed.subarray(0, 2)], [0x1f, 0x8b])

  // The name has to parse, or the changed copies would be refused for it before a byte of them was
  // read.
  const place = { folder, fileName: backupFileName('Other', new Date(0)) }
  for (const [at, code] of [
    [0, 'NOT_A_BACKUP'],
    [8, 'NOT_A_BACKUP'],
    [13 + length - 30, 'UNREADABLE'], // inside the sealed key
    [14 + length, 'UNREADABLE'],
    [bytes.length - 1, 'UNREADABLE'],
  ] as const) {
    const changed = Buffer.from(bytes)
    // Writes an A, or a B where an A stood, so the byte is sure to differ. Both are base64
    // letters, so the header remains valid JSON and the failure comes from the key, not from the
    // parsing.
    changed[at] = changed[at] === 65 ? 66 : 65
    writeFileSync(join(folder, place.fileName), changed)
    await assert.rejects(openBackupContents(place), { code })
  }
  writeFileSync(join(folder, place.fileName), bytes.subarray(0, -5))
  await assert.rejects(openBackupContents(place), { code: 'UNREADABLE' })
  // The first leads out of the folder, the second hides the step behind the first dash. Both
  // contain a slash and are refused before anything is opened.
  for (const elsewhere of [`../${fileName}`, fileName.replace(' - ', ' - /../')]) {
    await assert.rejects(openBackupContents({ folder, fileName: elsewhere }), {
      code: 'NOT_A_BACKUP',
    })
  }
})

test('only this computer’s oldest backups go, never the new one nor the last whole one', async (t) => {
  const folder = await openWithFolder(t)
  const { block } = fillLibrary()
  // With two to keep, the backup of day 3 would soon go by its age alone; it stays because it is
  // the last that lacks nothing.
  await updateBackupSettings({ keep: 2, frequency: 'changes' })
  await assert.rejects(updateBackupSettings({ keep: 0 }), { status: 409 })
  assert.equal(getBackupStatus().frequency, 'changes')
  // Gives a clock, not a date, since runBackup takes a function that tells the time.
  const at = (day: number) => () => new Date(Date.UTC(2026, 0, day))
  const whole = (await runBackup(at(3))).fileName
  const write = getDb().prepare('UPDATE blocks SET content = ? WHERE id = ?')
  // Read as it is stored, still sealed, so that the same text can be put back after the damage.
  const sealed = getDb().prepare('SELECT content FROM blocks WHERE id = ?').get(block.id)!.content!
  write.run('enc:v1:AAAA', block.id)
  await runBackup(at(4))
  assert.equal(getBackupStatus().missing, 1)
  // A file that is gone is missing as much as a damaged text.
  write.run(sealed, block.id)
  // From here on the missing file keeps each backup incomplete, so day 3 remains the last whole
  // one although the text is mended.
  rmSync(attachmentsDir(), { recursive: true })
  for (const day of [5, 6]) await runBackup(at(day))
  assert.equal(getBackupStatus().missing, 1)
  // What another computer wrote, or is writing, is as old.
  const others = backupFileName('Other', at(1)())
  // In latin1 each byte is one character, so the sealed part comes through the text replacement
  // unchanged. The new id has 32 characters and the new time is as long as the old, so the length
  // given for the header still fits.
  const written = readFileSync(join(folder, String(whole)), 'latin1')
  const asOthers = written
    .replace(/"deviceId":"\w+"/, `"deviceId":"${'0'.repeat(32)}"`)
    .replace(at(3)().toISOString(), at(1)().toISOString())
  writeFileSync(join(folder, others), asOthers, 'latin1')
  const draft = '.Brindlewick backup.new.tmp'
  // Only the first is cleared away: it is a draft and very old. The second is no draft by its
  // name, and the third is only an hour old by the clock of the next run, so another computer may
  // still be writing it. The times are in seconds, as utimesSync expects.
  for (const [name, time] of [
    ['.Brindlewick backup.old.tmp', 0],
    ['notes.tmp', 0],
    [draft, at(1)().getTime() / 1000 - 3600],
  ] as const) {
    writeFileSync(join(folder, name), '')
    utimesSync(join(folder, name), time, time)
  }
  // A clock that is behind writes what looks like the oldest.
  const last = (await runBackup(at(1))).fileName
  // Three of this computer's own are left although two are to be kept: the new one of day 1, day 6
  // as the newest of the others, and day 3 as the last whole one. Day 5 had to go.
  assert.deepEqual(
    new Set(readdirSync(folder)),
    new Set([
      whole,
      last,
      others,
      'notes.tmp',
      draft,
      // Of those that lie ahead of it, the newest stays.
      backupFileName(nameHere(), at(6)()),
    ]),
  )
  // After two more runs day 6 is gone, although it bears the latest time, and day 3 is still
  // protected.
  for (const day of [2, 4]) await runBackup(at(day))
  const own = (await listBackups(folder)).filter(({ thisDevice }) => thisDevice)
  assert.deepEqual(
    own.map(({ createdAt }) => createdAt),
    [4, 3].map((day) => at(day)().toISOString()),
  )
})

test('new keys: former ones still open what was sealed to them, and the next backup is due', async (t) => {
  const folder = await openWithFolder(t)
  const { fileName } = await runBackup()
  const oldKit = takePendingKit()!
  const place = { folder, fileName: String(fileName) }
  savePersonKeys(newPersonKeys())
  const [listed] = await listBackups(folder)
  assert.equal(listed.needsKit, false)
  assert.equal((await openBackupContents(place)).libraries.length, 1)

  // The last backup is only moments old and the frequency is still daily, so nothing but the
  // change of keys makes one due. The second call finds the new person id noted and writes
  // nothing.
  await runDueBackup()
  const files = await listBackups(folder)
  assert.equal(files.length, 2)
  await runDueBackup()
  assert.equal((await listBackups(folder)).length, 2)
  // Made before the loop, because openComputer leaves the new keys behind.
  const { file, code } = makeRecoveryKit(loadPersonKeys()!, 'Ana')
  for (const kit of [{ file, code }, oldKit]) {
    await openComputer(t)
    const needKit = (await listBackups(folder)).filter(({ needsKit }) => needsKit)
    assert.equal(needKit.length, 2)
    // Each kit has to open exactly one of the two files, so the refusal of the other is expected,
    // and allSettled lets both attempts finish.
    const tries = files.map(({ fileName }) => openBackupContents({ folder, fileName, kit }))
    const opened = (await Promise.allSettled(tries)).filter(({ status }) => status === 'fulfilled')
    assert.equal(opened.length, 1)
  }
})

// The first damage swaps the third character of the key, which leaves a file that looks sound; the
// second leaves no text at all.
for (const [what, damage] of [
  ['wrong', (text: string) => text.replace(/("encryptionPublicKey": "..)./, '$1_')],
  ['empty', () => ''],
] as const) {
  test(`a backup is never sealed to keys that a file has ${what}`, async (t) => {
    const folder = await openWithFolder(t)
    const path = join(dataFolder(), 'person-public.json')
    const text = readFileSync(path, 'utf8')
    writeFileSync(path, damage(text))
    const fileName = String((await runBackup()).fileName)
    // Opening without a kit proves that the backup was sealed to the keys this computer really
    // holds. The file with the public keys has to be put right as well, for the same person.
    assert.equal((await openBackupContents({ folder, fileName })).libraries.length, 1)
    assert.equal(JSON.parse(readFileSync(path, 'utf8')).personId, JSON.parse(text).personId)
  })
}

test('a folder that takes no file is told, and the changes go on waiting', async (t) => {
  const folder = await openWithFolder(t)
  noteBackupChange()
  rmSync(folder, { recursive: true })
  const { fileName, status } = await runBackup()
  assert.deepEqual([fileName, status.lastError], [null, BACKUP_MESSAGES.couldntWrite])
  assert.ok(hasBackupChanges())
  const [notice] = backupNotifications()
  assert.match(notice!.message, /^Couldn't write to the backup folder\. Check that/)
  // Switching backups off takes the notice away. They are then switched on and fail once more, so
  // that the next step can show a newly chosen folder clearing it too.
  await updateBackupSettings({ frequency: 'off' })
  assert.deepEqual(backupNotifications(), [])
  await updateBackupSettings({ frequency: 'daily' })
  await runBackup()

  await updateBackupSettings({ folder, createFolder: true })
  assert.deepEqual(backupNotifications(), [])
  // Not awaited on purpose: the first run must still be going when the second is refused.
  const first = runBackup()
  await assert.rejects(runBackup(), { code: 'BACKUP_RUNNING' })
  assert.ok((await first).fileName)
  // The mark in memory and the stored one must both be gone, or the next start would find changes
  // waiting.
  assert.ok(!hasBackupChanges() && !readBackupConfig().dirty)
})

test('no backups begin in a library’s folder, where others may delete them', async (t) => {
  const folder = await openWithFolder(t)
  // A folder named record and a library.json together mark a library's folder. Once the first is
  // removed, the same choice is accepted although the second is still there.
  mkdirSync(join(folder, 'record'))
  writeFileSync(join(folder, 'library.json'), '')
  const backups = { folder: join(folder, 'backups'), createFolder: true }
  await assert.rejects(updateBackupSettings(backups), { code: 'FOLDER_TAKEN' })
  rmSync(join(folder, 'record'), { recursive: true })
  await updateBackupSettings(backups)
})

test('a backup that fails because the library is damaged says so, and nothing of the folder', async (t) => {
  await openWithFolder(t)
  fillLibrary()
  // SQLite counts pages from 1 and keeps the page size in bytes 16 and 17 of the file. With root
  // page 7 and pages of 4096 bytes, bytes 24576 to 28671 are blanked. The settings lie on other
  // pages, so the failure can still be noted.
  const { rootpage } = getDb()
    .prepare("SELECT rootpage FROM sqlite_schema WHERE name = 'block_versions'")
    .get()!
  closeDb()
  const bytes = readFileSync(dbFilePath())
  const pageSize = bytes.readUInt16BE(16)
  bytes.fill(0, (Number(rootpage) - 1) * pageSize, Number(rootpage) * pageSize)
  writeFileSync(dbFilePath(), bytes)
  const { fileName, status } = await runBackup()
  assert.equal(fileName, null)
  assert.match(status.lastError!, /brindlewick\.db is damaged/)
  assert.equal(backupNotifications()[0]!.message, status.lastError)
})

test('a drive that never answers ends a backup in the end', async (t) => {
  const folder = await openWithFolder(t)
  t.mock.timers.enable({ apis: ['setTimeout'] })
  t.after(() => {
    // The modules' own `setTimeout` was replaced too, and would stay so in the tests that follow.
    t.mock.timers.reset()
    syncBuiltinESMExports()
  })
  const { backup, fail } = await beginHanging(t)
  // An hour passes at once, more than the backup is willing to wait, though the drive itself has
  // still not answered.
  t.mock.timers.tick(60 * 60 * 1000)
  assert.equal((await backup).status.lastError, BACKUP_MESSAGES.couldntWrite)
  // The real open is back by now, yet the folder that didn't answer is still refused.
  await assert.rejects(listBackups(folder), { code: 'FOLDER_NOT_READABLE' })

  // Choosing another one helps, and that has no backup yet.
  const other = mkdtempSync(join(tmpdir(), 'backups-'))
  t.after(() => rmSync(other, { recursive: true }))
  await updateBackupSettings({ folder: other })
  assert.ok((await runBackup()).fileName)
  // Settles the call that was left hanging, after the new folder has been shown to work without
  // that.
  fail()
})

/** A backup to a drive that doesn't answer. */
async function beginHanging(t: TestContext) {
  // The promise for the drive can only be rejected, through fail. The other one tells when the
  // backup has really asked for a file, so that no test moves the clock or the folder too early.
  const drive = Promise.withResolvers<never>()
  const asked = Promise.withResolvers<void>()
  const { mock } = t.mock.method(files, 'open', () => {
    asked.resolve()
    return drive.promise
  })
  // The mock replaces open on the module object only; this call carries it over to modules that
  // import it by name.
  syncBuiltinESMExports()
  const backup = runBackup()
  await asked.promise
  // Taken back once the one call hangs, so that whatever is opened later reaches the real disk.
  mock.restore()
  syncBuiltinESMExports()
  return { backup, fail: () => drive.reject(new Error('The drive has gone.')) }
}

test('another folder has no backup yet, also when one ends that was begun for the former', async (t) => {
  const folder = await openWithFolder(t)
  await runBackup()
  assert.ok(getBackupStatus().lastBackupAt)
  // Begun for the first folder and finished after the change: its time must not be noted as that
  // of a backup in the new one, and the changes still wait.
  const running = runBackup()
  await updateBackupSettings({ folder: join(folder, 'other'), createFolder: true })
  await running
  assert.equal(getBackupStatus().lastBackupAt, null)
  assert.ok(hasBackupChanges())

  const { backup, fail } = await beginHanging(t)
  await updateBackupSettings({ folder })
  // The same with a failure: an error from the folder that was left says nothing about the one
  // chosen since.
  fail()
  assert.equal((await backup).status.lastError, null)
  assert.ok(hasBackupChanges())
})

test('a backup whose drive goes while it is read isn’t called damaged', async (t) => {
  const folder = await openWithFolder(t)
  const fileName = String((await runBackup()).fileName)
  const file = await files.open(join(folder, fileName))
  // Node doesn't export the class of its file handles, so its prototype is taken from an open one.
  // A read replaced there affects the handles opened afterwards.
  const handle = Object.getPrototypeOf(file)
  await file.close()
  const { read } = handle
  // The number of reads that succeed before the drive goes. With 3, calls 0, 1 and 2 pass and the
  // fourth fails, so the loss falls at various points of the file.
  for (const whole of [0, 3, 6, 8]) {
    let reads = 0
    const { mock } = t.mock.method(handle, 'read', function (this: unknown, ...place: unknown[]) {
      return reads++ < whole ? read.apply(this, place) : Promise.reject(new Error('EIO'))
    })
    await assert.rejects(openBackupContents({ folder, fileName }), { code: 'FOLDER_NOT_READABLE' })
    mock.restore()
  }
})

test('changes during a backup, or before the program ends in one, wait for the next', async (t) => {
  await openWithFolder(t)
  noteBackupChange()
  const running = runBackup()
  // The stored mark is set before the first wait of runBackup is over. If the program ended now,
  // the next start would know that a backup is owed.
  assert.ok(readBackupConfig().dirty, 'stored until the file has its name')
  // The running backup may have read its data before this change, so finishing it must not clear
  // the mark.
  noteBackupChange()
  await running
  assert.ok(hasBackupChanges() && readBackupConfig().dirty)
})

const NOW = new Date('2026-01-10T12:00:00.000Z')
/**
 * Minutes before NOW; a negative number lies ahead, so ago(-99_999) is some 69 days in the future.
 */
const ago = (minutes: number) => new Date(NOW.getTime() - minutes * 60_000).toISOString()
// Each row gives a patch of the settings, whether changes wait, and the answer expected. Daily
// goes by the 24 hours alone, while changes needs both a change and a full hour. After a failure
// five minutes must pass: 4 is too early, 5 is enough.
for (const [what, config, changes, due] of [
  ['no backup yet', {}, false, true],
  ['no folder', { folder: null }, true, false],
  ['daily, after 23 hours', { lastBackupAt: ago(23 * 60) }, true, false],
  ['daily, after 24 hours', { lastBackupAt: ago(24 * 60) }, false, true],
  ['a last backup in the future', { lastBackupAt: ago(-99_999) }, false, true],
  ['no changes', { frequency: 'changes' }, false, false],
  ['changes half an hour later', { frequency: 'changes', lastBackupAt: ago(30) }, true, false],
  ['changes an hour later', { frequency: 'changes', lastBackupAt: ago(60) }, true, true],
  ['a failure just now', { lastError: 'x', lastAttemptAt: ago(4) }, true, false],
  ['a failure a while ago', { lastError: 'x', lastAttemptAt: ago(5) }, true, true],
  ['switched off', { frequency: 'off' }, true, false],
] as [string, Partial<BackupConfig>, boolean, boolean][]) {
  test(`is a backup due? ${what}`, async (t) => {
    await openWithFolder(t)
    // The patch is laid over the settings from openWithFolder, so the folder remains unless the
    // row sets it to null.
    assert.equal(backupIsDue(writeBackupConfig(config), changes, NOW), due)
  })
}

// A time without seconds is accepted. 29 February 2025 and the hour 24 are not, though a lenient
// Date would turn both into 1 March.
for (const [name, at] of [
  [backupFileName('My: PC / ', NOW), NOW.toISOString()],
  [backupFileName(': /', NOW, 2), NOW.toISOString()],
  ['Brindlewick backup - A - 2026-01-10 1200Z.bwbackup', NOW.toISOString()],
  ['Brindlewick backup - A - 2025-02-29 120000Z.bwbackup', undefined],
  ['Brindlewick backup - A - 2025-02-28 240000Z.bwbackup', undefined],
  ['.Brindlewick backup.x.tmp', undefined],
] as const) {
  test(`the time in the name ${name}`, () => assert.equal(parseBackupFileName(name)?.at, at))
}

test('a name that no system takes becomes one that all take', () => {
  // The emoji takes two UTF-16 units, the 60th and 61st. The name must not end in half of it, so
  // only the 59 letters are left.
  assert.match(backupFileName(`${'x'.repeat(59)}😀.`, NOW), /^Brindlewick backup - x{59} - /)
  assert.match(backupFileName(':/ ', NOW), / - This computer - 2026-01-10 120000Z\.bwbackup$/)
})

async function openComputer(t: TestContext) {
  // The one before, if there was one, is switched off.
  closeDb()
  // The next database has a content key of its own, so the one in memory must not outlive the old
  // database.
  forgetContentKey()
  await openTestSync(t)
  installSyncIdentitySetup()
  forgetBackupChanges()
  // Test libraries are copies of one.
  getDb().prepare('UPDATE this_device SET device_id = ?').run(randomBytes(16).toString('hex'))
}

async function openWithFolder(t: TestContext): Promise<string> {
  await openComputer(t)
  const folder = mkdtempSync(join(tmpdir(), 'backups-'))
  // Some tests remove the folder themselves; force keeps the clean-up from failing then.
  t.after(() => rmSync(folder, { recursive: true, force: true }))
  await updateBackupSettings({ folder })
  assert.ok(statSync(folder).isDirectory())
  return folder
}

const nameHere = () => getBackupStatus().deviceName
