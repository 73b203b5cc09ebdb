/*
 * Checks that the attachments of expected outputs stay in step with their database rows. The tests
 * open a test library, write through the public functions, then compare the rows with the files in
 * the attachments folder. They cover stored names, encryption, commit and rollback, copies, size
 * limits and the Base64 that is accepted. Most count or list the files at the end, so a stray file
 * fails them as surely as a missing one.
 */
import assert from 'node:assert/strict'
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { type TestContext, test } from 'node:test'
import { getDb } from '../storage/database.ts'
import { attachmentsDir } from '../storage/files.ts'
import { createLibrary, updateLibrary } from '../storage/libraries.ts'
import { openTestLibrary } from '../storage/testLibrary.ts'
import { withTransaction } from '../storage/transactions.ts'
import {
  attachmentName,
  deleteAttachmentsOnCommit,
  holdAttachment,
  keepAttachment,
  removeWaitingAttachments,
} from './attachments.ts'
import { copyBlock, createBlock, deleteBlock, deleteBlockCascade } from './blocks/blocks.ts'
import {
  createExpectedOutput,
  deleteExpectedOutput,
  getExpectedOutputAttachment,
  getExpectedOutputs,
} from './expectedOutputs.ts'

const files = () => readdirSync(attachmentsDir())
/**
 * The default bytes are the five of "hello", which is where the size of 5 and the texts read back
 * below come from.
 */
const output = (filename = 'a.txt', bytes = Buffer.from('hello')) => ({
  content: '',
  aiTool: 'chat',
  aiModel: 'm',
  attachment: { filename, mimeType: 'text/plain', dataBase64: bytes.toString('base64') },
})

/**
 * The library has to be opened first, since createBlock writes to it.
 */
function openWithBlock(t: TestContext, libraryId?: string) {
  openTestLibrary(t)
  return createBlock({ type: 'Intro', name: 'Hello', content: 'Hi' }, libraryId).id
}

// Spaces at the ends are dropped, forbidden characters become underscores, and a blank name
// becomes "attachment". Long names are cut by bytes but between whole characters: 70 signs of 3
// bytes make 210, and 52 emoji of 4 bytes make 208.
for (const [filename, stored] of [
  ['report.pdf', 'report.pdf'],
  [' ? ', '_'],
  ['  ', 'attachment'],
  ['a/b\\c:d*e"f<g>h|i%j\n', 'a_b_c_d_e_f_g_h_i_j_'],
  ['表'.repeat(72), '表'.repeat(70)],
  ['👍'.repeat(100), '👍'.repeat(52)],
] as const) {
  test(`the stored name of ${JSON.stringify(filename.slice(0, 20))}`, () => {
    const id = 'x'.repeat(36)
    const name = attachmentName(id, filename)
    assert.equal(name, `${id}-${stored}.enc`)
    // Many file systems allow 255 bytes for a name, not 255 characters. The longest case here
    // takes 36 + 1 + 210 + 4 = 251.
    assert.ok(Buffer.byteLength(name) <= 255)
  })
}

test('an attachment is stored encrypted, read back and deleted with its output', (t) => {
  const blockId = openWithBlock(t)
  const { id, attachment } = createExpectedOutput('block', blockId, output('表'.repeat(72)))!
  // The output keeps all 72 signs of the filename, though the name on disk is cut to 70.
  assert.deepEqual(attachment, { filename: '表'.repeat(72), mimeType: 'text/plain', size: 5 })
  const [name = ''] = files()
  assert.ok(!readFileSync(`${attachmentsDir()}/${name}`).includes('hello'))
  assert.equal(getExpectedOutputAttachment(id)?.data.toString(), 'hello')

  deleteExpectedOutput(id)
  assert.deepEqual([files(), getExpectedOutputs('block', blockId)], [[], []])
  assert.equal(getExpectedOutputAttachment(id), null)
})

test('files follow the transaction, both ways', (t) => {
  const blockId = openWithBlock(t)
  const kept = createExpectedOutput('block', blockId, output())!
  const undone = new Error('undone')
  // Lets the write finish, then fails the transaction. Matching the error against undone also
  // shows that the write itself didn't throw something else.
  const attempt = (write: () => void) =>
    assert.throws(
      () =>
        withTransaction(getDb(), () => {
          write()
          throw undone
        }),
      undone,
    )
  // The first two attempts add files, which the rollback must remove; the last two delete, and the
  // file must outlive them.
  attempt(() => createExpectedOutput('block', blockId, output('b.txt')))
  attempt(() => copyBlock(blockId, { folderId: null }))
  attempt(() => deleteExpectedOutput(kept.id))
  attempt(() => deleteBlockCascade(getDb(), [blockId]))
  assert.deepEqual(files(), [attachmentName(kept.id, 'a.txt')])
  assert.equal(getExpectedOutputAttachment(kept.id)?.data.toString(), 'hello')

  withTransaction(getDb(), () => {
    deleteBlockCascade(getDb(), [blockId])
    // Still there inside the transaction: the file may go only once the commit can't be undone.
    assert.equal(files().length, 1)
  })
  assert.deepEqual(files(), [])
})

test('a file that replaces one of the same name leaves it whole until the commit', (t) => {
  const blockId = openWithBlock(t)
  const { id } = createExpectedOutput('block', blockId, output())!
  const waiting = holdAttachment(Buffer.from('newer'))
  // The old path is read before the update overwrites it. Both it and the new name are handed over
  // for deletion, yet after the commit the newer file must be the one that is left.
  const replaceFile = () => {
    const path = getDb().prepare('SELECT attachment_path FROM expected_outputs').get()
    const name = keepAttachment(waiting, id, 'a.txt')
    deleteAttachmentsOnCommit([String(path?.attachment_path), name])
    getDb().prepare('UPDATE expected_outputs SET attachment_path = ?').run(name)
    assert.equal(files().length, 2)
  }
  const text = () => getExpectedOutputAttachment(id)?.data.toString()

  const failing = () => {
    replaceFile()
    throw new Error('undone')
  }
  assert.throws(() => withTransaction(getDb(), failing), /undone/)
  assert.equal(text(), 'hello')
  // Its file is there for another try.
  withTransaction(getDb(), replaceFile)
  assert.deepEqual([text(), files().length], ['newer', 1])
})

test('a start removes what a killed program was writing, and no whole file', (t) => {
  const blockId = openWithBlock(t)
  createExpectedOutput('block', blockId, output())
  // Deleting the rows directly leaves a complete file that no output names. The start must spare
  // it and remove only the one that holdAttachment began.
  getDb().exec('DELETE FROM expected_outputs')
  const whole = files()
  holdAttachment(Buffer.from('half'))
  removeWaitingAttachments()
  assert.deepEqual(files(), whole)
})

test('a copy gets a file of its own, and none where the file is gone or damaged', (t) => {
  const blockId = openWithBlock(t)
  const plain = createExpectedOutput('block', blockId, output('old.txt'))!
  const lost = createExpectedOutput('block', blockId, output('lost.txt'))!
  const damaged = createExpectedOutput('block', blockId, output('damaged.txt'))!
  // Older versions stored files in plain, under names without ".enc".
  writeFileSync(`${attachmentsDir()}/old.txt`, 'older')
  // Points the row at the plain file; the encrypted one written for it stays in the folder,
  // unused.
  getDb()
    .prepare("UPDATE expected_outputs SET attachment_path = 'old.txt' WHERE id = ?")
    .run(plain.id)
  rmSync(`${attachmentsDir()}/${attachmentName(lost.id, 'lost.txt')}`)
  writeFileSync(`${attachmentsDir()}/${attachmentName(damaged.id, 'damaged.txt')}`, 'damaged')
  assert.equal(getExpectedOutputAttachment(lost.id), null)
  assert.throws(() => getExpectedOutputAttachment(damaged.id), /"damaged.txt" is damaged/)

  const copyId = copyBlock(blockId, { folderId: null })!.id
  const copies = getExpectedOutputs('block', copyId)
  // All three outputs are copied, newest first, and only the attachments that can't be read are
  // missing. The damaged one, which throws when opened, doesn't stop the copy.
  assert.deepEqual(
    copies.map(({ attachment }) => attachment?.filename ?? null),
    [null, null, 'old.txt'],
  )
  assert.equal(getExpectedOutputAttachment(copies[2]!.id)?.data.toString(), 'older')
})

test('an attachment up to the limit of its library', (t) => {
  const blockId = openWithBlock(t)
  // 25 × 1024 × 1024 bytes, exactly the limit, so it is accepted; one byte more is refused.
  const largest = Buffer.alloc(26214400)
  const tooLarge = output('a', Buffer.alloc(largest.length + 1))
  assert.equal(
    createExpectedOutput('block', blockId, output('a', largest))?.attachment?.size,
    26214400,
  )
  assert.throws(() => createExpectedOutput('block', blockId, tooLarge), {
    status: 400,
    message: 'Attachment exceeds the 25MB limit',
  })

  const { id } = createLibrary({ name: 'Team' })
  // 10 × 1024 × 1024 bytes. One byte over is far below the general 25 MB, so the refusal, with its
  // own status 413, comes from the library's setting.
  updateLibrary(id, { settings: { attachmentMaxBytes: 10485760 } })
  const shared = createBlock({ type: 'Intro', name: 'Hello', content: 'Hi' }, id)
  const overTheirs = output('a', Buffer.alloc(10485761))
  assert.throws(() => createExpectedOutput('block', shared.id, overTheirs, id), {
    status: 413,
    message: 'Attachments in this team library can be up to 10 MB.',
  })
  // Just the largest allowed file: neither refusal left anything behind.
  assert.equal(files().length, 1)
})

test('a file is taken as apps send it, and never in part', (t) => {
  const id = openWithBlock(t)
  const send = (dataBase64: string) => {
    const { attachment, ...rest } = output('a.png')
    return createExpectedOutput('block', id, { ...rest, attachment: { ...attachment, dataBase64 } })
  }
  // With padding, with a line break and no padding, and as a data URL: each gives the same five
  // bytes.
  for (const sent of ['aGVsbG8=', 'aGVs\r\nbG8', 'data:image/png;base64,aGVsbG8=']) {
    assert.equal(getExpectedOutputAttachment(send(sent)!.id)?.data.toString(), 'hello')
  }
  // Node's own Base64 decoding skips or stops at what it doesn't know instead of throwing, so
  // these would be stored in part without a check.
  for (const sent of ['aGVs...', 'See a.png', 'aGVsbG8=aGVsbG8='])
    assert.throws(() => send(sent), /whole file in Base64/)
})

test('a deleted item takes no more outputs', (t) => {
  const blockId = openWithBlock(t)
  deleteBlock(blockId)
  // The refusal is a null, not an error, and no file may be written before it.
  assert.equal(createExpectedOutput('block', blockId, output()), null)
  assert.deepEqual(files(), [])
})
