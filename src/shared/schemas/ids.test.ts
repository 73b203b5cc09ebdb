/*
 * Runs each value through both rules of `ids.ts`, because they may disagree: "a/b%" is no safe id,
 * yet it can be encoded as one segment.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { InvalidPathSegmentError, isSafeId, pathSegment } from './ids.ts'

// A null segment means that `pathSegment` must throw. An emoji is two code units, so 100 of them
// just reach the limit.
for (const [what, value, isSafe, segment] of [
  ['a UUID', 'a0eebc99-9c0b', true, 'a0eebc99-9c0b'],
  ['other letters and marks', "é (x)'!", true, "%C3%A9%20(x)'!"],
  ['three dots', '...', true, '...'],
  ['200 code units', '😀'.repeat(100), true, '%F0%9F%98%80'.repeat(100)],
  ['a path', 'a/b%', false, 'a%2Fb%25'],
  ['201 code units', 'a'.repeat(201), false, null],
  ['the folder above', '..', false, null],
  ['a control character', 'a\u0085', false, null],
  ['nothing', '', false, null],
  ['a number', 5, false, null],
] as const) {
  test(`an id of ${what}`, () => {
    assert.equal(isSafeId(value), isSafe)
    if (segment === null) assert.throws(() => pathSegment(value), InvalidPathSegmentError)
    else assert.equal(pathSegment(value), segment)
  })
}
