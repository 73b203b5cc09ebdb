/*
 * Runs SharedFolder against real temporary directories, links and pipes, because its rules are
 * about what the file system itself does. Each test takes a fresh root from openFolder, which is
 * deleted when the test ends. `put` writes behind the back of `folder`, as another program would,
 * and the tests then compare what the class lists, reads or refuses with what really lies on disk.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { SharedFolder } from './sharedFolder.ts'

const id = 'a'.repeat(32)
const bytes = Buffer.from('text')

function openFolder(t: TestContext) {
  const root = mkdtempSync(join(tmpdir(), 'brindlewick-'))
  t.after(() => rmSync(root, { recursive: true, force: true }))
  const put = (path: string, text = '') => {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), text)
  }
  // `folder` is declared a line later, which is fine because nothing calls this before openFolder
  // has returned.
  const paths = async (prefix = '') => (await folder.list(prefix)).map(({ path }) => path)
  const folder = new SharedFolder(root)
  return { root, folder, put, paths }
}

test('files come whole, replace others whole, and are made only once', async (t) => {
  const { root, folder, put, paths } = openFolder(t)
  await folder.write('record/a.json', bytes, 'create')
  const again = folder.write('record/a.json', Buffer.from('other'), 'create')
  await assert.rejects(again, { code: 'exists', message: 'record/a.json exists' })
  // The limit includes its own value: the text has 4 bytes, so 4 lets it through and 3 doesn't.
  assert.equal(String(await folder.read('record/a.json', 4)), 'text')
  await assert.rejects(folder.read('record/a.json', 3), { code: 'too-large' })

  const [before] = await folder.list('record/')
  await folder.write('record/a.json', Buffer.from('longer'), 'replace')
  // A prefix means the same with and without its slash. The size goes from 4 to 6, so the tags
  // differ even if both writes fall into the same millisecond.
  const [after] = await folder.list('record')
  assert.deepEqual([before.size, after.size], [4, 6])
  assert.notEqual(after.tag, before.tag)

  for (const path of ['Thumbs.db', 'record/.DS_Store', `pages/${id}/x.page`, '.tmp/x']) put(path)
  // Housekeeping files are left out at every depth, but what lies in .tmp is listed like anything
  // else.
  assert.deepEqual(await paths(), ['.tmp/x', `pages/${id}/x.page`, 'record/a.json'])
  assert.deepEqual(await paths('requests/'), [])
  await folder.remove('record/a.json')
  // Removing what has already gone counts as done.
  await folder.remove('record/a.json')
  await assert.rejects(folder.read('record/a.json', 1), { code: 'not-found' })
  // No draft is left behind, not even that of the refused 'create'; x is the one put there above.
  assert.deepEqual(readdirSync(join(root, '.tmp')), ['x'])
})

test('files that may rest are looked at again when somebody changes them, or after a while', async (t) => {
  const { folder, put, root } = openFolder(t)
  // Every file may rest here, so one that was looked at before is listed from memory.
  const sizes = async (from = folder) => (await from.list('', () => true)).map(({ size }) => size)
  put('a', '1')
  assert.deepEqual(await sizes(), [1])
  put('a', '12')
  put('b', '123')
  // a has 2 bytes by now but still rests with 1, while b is new and has to be looked at.
  assert.deepEqual(await sizes(), [1, 3])
  folder.noteChange('a')
  assert.deepEqual(await sizes(), [2, 3])
  await folder.write('b', bytes, 'replace')
  rmSync(join(root, 'a'))
  // The folder's own write wakes b without noteChange being called here. a disappears although it
  // may rest, since the names are read afresh each time.
  assert.deepEqual(await sizes(), [4])

  // With no time to rest, each listing forgets what the one before has seen.
  const restless = new SharedFolder(root, { restMs: 0 })
  await sizes(restless)
  put('b', '')
  assert.deepEqual(await sizes(restless), [0])
})

test('nothing keeps a file from being written by taking its name, or that of its folder', async (t) => {
  const { folder, put } = openFolder(t)
  // Files take the names of two folders that are needed, and a folder takes that of a file.
  for (const path of ['.tmp', 'pages', 'library.json/x']) put(path)
  for (const path of ['pages/a.page', 'library.json']) {
    await folder.write(path, bytes, 'replace')
    assert.equal(String(await folder.read(path, 4)), 'text')
  }
  assert.deepEqual(await folder.probe(), { ok: true, writable: true })
  // The three obstacles still exist under longer names, next to the two files written.
  assert.equal((await folder.list('')).length, 5)
})

test('a path that could lead out of the folder is refused', async (t) => {
  const { folder } = openFolder(t)
  for (const path of ['', '/record', 'record\\x', 'a/../b', 'a//b', './a', 'a/', 'C:a']) {
    const refusal = { code: 'io', message: `Unsafe path: ${path}` }
    await assert.rejects(folder.read(path, 1), refusal)
    await assert.rejects(folder.write(path, bytes, 'replace'), refusal)
  }
})

test('nothing is read, written, listed or deleted through a link', async (t) => {
  const { root, folder, put, paths } = openFolder(t)
  const others = openFolder(t)
  others.put('letter.txt', 'private')
  // A folder that would count as empty, and so be cleared away if the link to it were followed.
  others.put('empty/desktop.ini')
  symlinkSync(others.root, join(root, 'pages'))
  symlinkSync(join(others.root, 'letter.txt'), join(root, 'library.json'))
  put('own/x')

  assert.deepEqual(await paths(), ['own/x'])
  for (const path of ['library.json', 'pages/letter.txt']) {
    await assert.rejects(folder.read(path, 100), { code: 'not-found' })
    // For library.json this deletes the link itself, not the letter it points to.
    await folder.remove(path)
  }
  // Unlike a plain file, a link in the place of a folder isn't moved aside: the write fails.
  await assert.rejects(folder.write('pages/new.txt', bytes, 'replace'), { code: 'io' })
  await folder.removeEmptyFolders(['pages', 'pages/empty'])
  await folder.write('library.json', bytes, 'replace')
  assert.equal(readFileSync(join(others.root, 'letter.txt'), 'utf8'), 'private')
  assert.deepEqual(readdirSync(others.root), ['empty', 'letter.txt'])
})

test('what lies there but is no file can’t hold up a read', async (t) => {
  const { root, folder, put } = openFolder(t)
  // Opening a pipe that nobody writes to would block, so the read has to be refused beforehand.
  execFileSync('mkfifo', [join(root, 'library.json')])
  put('record/x')
  for (const path of ['library.json', 'record']) {
    await assert.rejects(folder.read(path, 1), { code: 'not-found' })
  }
  assert.deepEqual(
    (await folder.list('')).map(({ path }) => path),
    ['record/x'],
  )
})

test('only folders without anything of anybody’s are cleared away', async (t) => {
  const { root, folder, put } = openFolder(t)
  for (const path of [`pages/${id}/desktop.ini`, 'pages/b/Thumbs.db', 'pages/b/x.page']) put(path)
  await folder.removeEmptyFolders([`pages/${id}`, 'pages/b', 'requests'])
  assert.deepEqual(readdirSync(join(root, 'pages')), ['b'])
  // Thumbs.db stays too: a folder that keeps a real file isn't touched at all.
  assert.deepEqual(readdirSync(join(root, 'pages/b')).length, 2)
})

test('a folder tells whether it is there, and never comes back by itself', async (t) => {
  const { root, folder } = openFolder(t)
  assert.deepEqual(await folder.probe(), { ok: true, writable: true })
  rmSync(root, { recursive: true })
  const unreachable = { ok: false, writable: false, message: SYNC_MESSAGES.folderUnreachable }
  assert.deepEqual(await folder.probe(), unreachable)
  // Not an empty folder: that would put back, or take for declined, what only can't be reached.
  for (const prefix of ['', 'record/']) await assert.rejects(folder.list(prefix), { code: 'io' })
  await assert.rejects(folder.read('library.json', 1), { code: 'io' })
  await assert.rejects(folder.write('record/a.json', bytes, 'create'), { code: 'io' })
  // The failed write hasn't made the root again.
  assert.ok(!existsSync(root))
  writeFileSync(root, '')
  const noFolder = { ok: false, writable: false, message: 'The library folder isn’t a folder.' }
  assert.deepEqual(await folder.probe(), noFolder)
})
