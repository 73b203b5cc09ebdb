/*
 * Checks where the data folder lies on each platform, and when a folder under the former name is
 * moved to the new one. The first tests only compute paths. The others work on real folders in a
 * temporary place, where a file named "library" shows whether the contents came along.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, posix, win32 } from 'node:path'
import { type TestContext, test } from 'node:test'
import { acquireSingleInstance } from '../platform/singleInstance.ts'
import { resolveUserDataPaths } from '../shared/userDataPaths.ts'
import { settleUserData } from './userData.ts'

// An empty XDG_CONFIG_HOME counts as not set, so the first row falls back to .config in the home
// folder.
for (const [what, platform, home, env, dir] of [
  ['Linux', 'linux', '/home/ann', { XDG_CONFIG_HOME: '' }, '/home/ann/.config/Brindlewick'],
  [
    'a configuration folder',
    'linux',
    '/home/ann',
    { XDG_CONFIG_HOME: '/conf' },
    '/conf/Brindlewick',
  ],
  ['macOS', 'darwin', '/Users/ann', {}, '/Users/ann/Library/Application Support/Brindlewick'],
  ['Windows', 'win32', 'C:\\Users\\ann', {}, 'C:\\Users\\ann\\AppData\\Roaming\\Brindlewick'],
] as const) {
  test(`the data folder: ${what}`, () => {
    // The join of the platform under test, not of the one running it, so the Windows row gets
    // backslashes everywhere.
    const { join } = platform === 'win32' ? win32 : posix
    const legacyDir = dir.replace('Brindlewick', 'marrow-gate')
    assert.deepEqual(resolveUserDataPaths({ platform, home, env, join }), { dir, legacyDir })
  })
}

test('a chosen data folder has no former one', () => {
  const env = { BRINDLEWICK_USER_DATA_DIR: '/mine' }
  const paths = resolveUserDataPaths({
    platform: 'linux',
    home: '/home/ann',
    env,
    join: posix.join,
  })
  // With null for the former folder, settleUserData returns at once and moves nothing.
  assert.deepEqual(paths, { dir: '/mine', legacyDir: null })
})

test('the former folder is moved when only it exists', (t) => {
  const { dir, legacyDir } = formerLibrary(t)
  assert.equal(settleUserData({ dir, legacyDir }), dir)
  assert.ok(existsSync(join(dir, 'library')))

  // The former folder is made again beside the moved one. The new one wins as soon as it exists.
  mkdirSync(legacyDir)
  assert.equal(settleUserData({ dir, legacyDir }), dir)
  assert.ok(existsSync(legacyDir), 'with both there, neither is touched')
})

test('a former folder that cannot be moved stays in use, and moves later', (t) => {
  t.mock.method(console, 'error', () => {})
  const { dir, legacyDir } = formerLibrary(t)
  // The parent of this path doesn't exist, so the rename throws and the former folder is given
  // back. The next call gets a target that can be made, and succeeds.
  const blocked = join(dir, 'below a folder that is not there')
  assert.equal(settleUserData({ dir: blocked, legacyDir }), legacyDir)
  assert.equal(settleUserData({ dir, legacyDir }), dir)
})

test('a former folder is not moved away from a running copy', async (t) => {
  const { dir, legacyDir } = formerLibrary(t)
  // Holds the former folder as a running copy would. Until it is released, settleUserData has to
  // answer with the former path.
  const running = await acquireSingleInstance(legacyDir, [], () => {})
  assert.equal(settleUserData({ dir, legacyDir }), legacyDir)
  running?.release()
  assert.equal(settleUserData({ dir, legacyDir }), dir)
})

function formerLibrary(t: TestContext) {
  const base = mkdtempSync(join(tmpdir(), 'brindlewick-'))
  t.after(() => rmSync(base, { recursive: true }))
  const legacyDir = join(base, 'marrow-gate')
  mkdirSync(legacyDir)
  writeFileSync(join(legacyDir, 'library'), '')
  // The new folder is only named here, not made: if it existed, nothing would be moved.
  return { dir: join(base, 'Brindlewick'), legacyDir }
}
