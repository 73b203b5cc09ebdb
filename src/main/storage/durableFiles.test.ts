import assert from 'node:assert/strict'
import { mkdirSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { writeWholeFile } from './durableFiles.ts'
import { openTestFolder } from './testLibrary.ts'

test('a file that can’t be written leaves no draft behind', (t) => {
  const folder = openTestFolder(t)
  mkdirSync(join(folder, 'taken'))
  assert.throws(() => writeWholeFile(join(folder, 'taken'), Buffer.from('text')))
  assert.deepEqual(readdirSync(folder), ['taken'])
})
