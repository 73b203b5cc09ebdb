import assert from 'node:assert/strict'
import { test } from 'node:test'
import { markdownToPlainText } from '../markdown/plainText.ts'
import { readText } from './readText.ts'
import { PROMPT_TEXTS } from './testing/promptTexts.ts'
import { writeText } from './writeText.ts'

for (const { text, plain = text, stored = text } of PROMPT_TEXTS) {
  const name = JSON.stringify(text.slice(0, 40))
  test(`copied as plain text: ${name}`, () => assert.equal(markdownToPlainText(text), plain))
  test(`read and written by the editor: ${name}`, () =>
    assert.equal(writeText(readText(text)), stored))
}
