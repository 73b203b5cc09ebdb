import assert from 'node:assert/strict'
import { test } from 'node:test'
import { findDeepLinkArg, parseDeepLink } from './deepLinks.ts'

for (const [link, expected] of [
  ['brindlewick://prompt/abc?x#y', { kind: 'prompt', id: 'abc' }],
  ['brindlewick://block/a%20b/c', { kind: 'block', id: 'a b/c' }],
  ['brindlewick://prompt/', null],
  ['brindlewick://prompt', null],
  ['brindlewick://folder/abc', null],
  ['brindlewick://prompt/%E0%A4%A', null],
  ['https://prompt/abc', null],
  ['no address', null],
] as const) {
  test(`parseDeepLink: ${link}`, () => assert.deepEqual(parseDeepLink(link), expected))
}

test('the first link among the arguments counts', () => {
  const link = 'brindlewick://prompt/1'
  assert.equal(findDeepLinkArg(['--flag', link, 'brindlewick://prompt/2']), link)
  assert.equal(findDeepLinkArg(['--flag']), null)
})
