import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { dataFolder } from '../dataFolder.ts'
import { openTestLibrary } from '../storage/testLibrary.ts'
import { keepTypedTexts, readTypedTexts } from './typedTexts.ts'

test('typed texts are kept whole and encrypted; a damaged file holds none, and is written anew', (t) => {
  openTestLibrary(t)
  assert.deepEqual(readTypedTexts(), [])
  const texts = [{ held: 'Be kind.' }]
  keepTypedTexts(texts)
  assert.deepEqual(readTypedTexts(), texts)

  const file = join(dataFolder(), 'typed-texts.enc')
  const whole = readFileSync(file)
  assert.equal(whole.includes('kind'), false)
  for (const damaged of [
    whole.subarray(0, 0),
    whole.subarray(0, 5),
    whole.subarray(0, -1),
    whole.with(20, whole[20]! ^ 1),
  ]) {
    writeFileSync(file, damaged)
    assert.deepEqual(readTypedTexts(), [])
    keepTypedTexts(texts)
    assert.deepEqual(readTypedTexts(), texts)
  }
})
