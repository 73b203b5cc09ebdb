/*
 * Checks with a limit of 4 how values are counted: each comma, opening bracket and opening brace
 * outside a text is one, so `[[],{"a":1}]` has exactly 4.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { readJson } from './readJson.ts'

test('a text of more values than allowed isn’t parsed, whatever its texts hold', () => {
  for (const [json, isRead] of [
    ['[[],{"a":1}]', true],
    ['[[],{"a":1},2]', false],
    ['["[,[,{", "\\",\\",,,", "\\\\"]', true],
    ['["\\\\",[],[]]', false],
    ['{"a":"b', false],
  ] as const) {
    assert.equal(readJson(Buffer.from(json), 4) !== undefined, isRead, json)
  }
})
