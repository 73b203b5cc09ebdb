import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { browserDictionary, Spelling } from './spelling.ts'

test('misspelled words get suggestions, until the person adds them', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'spelling-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'words')
  const spelling = new Spelling(file)

  assert.ok((await spelling.suggestionsFor('recieve'))?.includes('receive'))
  for (const [slip, meant] of [
    ['teh', 'the'],
    ['taht', 'that'],
    ['Ths', 'This'],
    ['dont', "don't"],
    ['THSI', 'THIS'],
    ['youre', "you're"],
  ] as const) {
    assert.equal((await spelling.suggestionsFor(slip))?.[0], meant)
  }
  for (const right of ['Receive', 'don’t', 'x1', '{{name}}', '', 'gattaca'.repeat(9)]) {
    assert.equal(await spelling.suggestionsFor(right), null, right)
  }

  for (const word of ['brindlewick', 'O’Qzar']) {
    await spelling.learn(word)
    assert.equal(await spelling.suggestionsFor(word), null)
    assert.equal(await new Spelling(file).suggestionsFor(word), null)
  }
  const known = browserDictionary(file).split('\n')
  for (const word of ['brindlewick', 'Brindlewick', 'BRINDLEWICK', 'O’Qzar', "O'Qzar"]) {
    assert.ok(known.includes(word), word)
  }

  spelling.enabled = false
  assert.equal(await spelling.suggestionsFor('recieve'), null)
})
