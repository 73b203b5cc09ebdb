/*
 * Checks which names `nameInText` wraps in the two unseen signs.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { nameInText } from './nameInText.ts'

// Non-Latin script alone isn't enough, as the Japanese shows; a few Arabic letters after Latin
// ones are.
for (const [name, isSetApart] of [
  ['Who is it for?', false],
  ['Für wen? 誰に？', false],
  ['למי לכתוב?', true],
  ['Reply (عربي)', true],
] as const) {
  test(`a name in a sentence is ${isSetApart ? 'set apart' : 'as it was written'}: ${name}`, () => {
    assert.equal(nameInText(name), isSetApart ? `\u2068${name}\u2069` : name)
  })
}
