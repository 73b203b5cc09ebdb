/*
 * Checks on real files that a failed write or a taken name leaves the folder as it was.
 */
import assert from 'node:assert/strict'
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { publishExclusively, writeWholeFile } from './durableFiles.ts'
import { openTestFolder } from './testLibrary.ts'

test('a file that can’t be written leaves no draft behind', (t) => {
  const folder = openTestFolder(t)
  // A folder under that name makes the rename fail, when the draft is already written.
  mkdirSync(join(folder, 'taken'))
  assert.throws(() => writeWholeFile(join(folder, 'taken'), Buffer.from('text')))
  assert.deepEqual(readdirSync(folder), ['taken'])
})

test('a file never takes a name that exists', (t) => {
  const folder = openTestFolder(t)
  const [draft, key] = [join(folder, 'draft'), join(folder, 'key')]
  writeFileSync(draft, 'new')
  writeFileSync(key, 'old')
  // Falling back to a rename here would replace the old key without a word.
  assert.throws(() => publishExclusively(draft, key), { code: 'EEXIST' })
  assert.equal(readFileSync(key, 'utf8'), 'old')
})
