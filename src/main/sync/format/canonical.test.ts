/*
 * Pins down the exact text that canonical gives, and the errors for values that have none. Each
 * row of the two tables becomes a test named after its first entry.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { canonical, MalformedError, same } from './canonical.ts'

/**
 * nested(2) is [[0]]. A loop builds it, as recursion to a million levels would itself exhaust the
 * stack.
 */
const nested = (depth: number): unknown => {
  let value: unknown = 0
  for (let level = 0; level < depth; level++) value = [value]
  return value
}

for (const [what, value, text] of [
  ['members without a value', { b: 1, a: undefined, c: [true, null] }, '{"b":1,"c":[true,null]}'],
  [
    'names as texts, not numbers',
    { a: 1, aa: 2, B: 3, 9: 4, 10: 5 },
    '{"10":5,"9":4,"B":3,"a":1,"aa":2}',
  ],
  ['names by code unit', { '\uFFFD': 1, '\u{1F600}': 2 }, '{"\u{1F600}":2,"\uFFFD":1}'],
  ['a name that objects know', JSON.parse('{"a":1,"__proto__":2}'), '{"__proto__":2,"a":1}'],
  [
    'numbers',
    [-0, 1e21, 1e20, 1e-7, 1e-6, 0.1, 100, -1.5, 2 ** 53],
    '[0,1e+21,100000000000000000000,1e-7,0.000001,0.1,100,-1.5,9007199254740992]',
  ],
  ['escapes', '"\\/\b\t\n\f\r\u001f\u007f\u2028é', '"\\"\\\\/\\b\\t\\n\\f\\r\\u001f\u007f\u2028é"'],
] as const) {
  test(`canonical text: ${what}`, () => assert.equal(canonical(value), text))
}

for (const [what, value, message] of [
  ['NaN', { a: [Number.NaN] }, 'Non-finite number in a signed structure.'],
  ['half a character', ['\ud83d'], 'A string in a signed structure is not well-formed Unicode.'],
  ['half in a name', { '\ude00': 1 }, 'A string in a signed structure is not well-formed Unicode.'],
  ['a value nested without end', nested(1_000_000), 'A signed structure is nested too deeply.'],
] as const) {
  test(`no canonical text: ${what}`, () => {
    assert.throws(() => canonical(value), new MalformedError(message))
    // Without a canonical text, a value doesn't even equal itself.
    assert.equal(same(value, value), false)
  })
}
