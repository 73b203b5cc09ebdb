/*
 * Runs typed texts through `normalizeAddress`, a test for each, and compares the URL or the
 * message that comes back.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { normalizeAddress } from './normalizeAddress.ts'

const NO_ADDRESS = 'Type a web address, like example.com.'

// `localhost:3000` also looks like a scheme with a colon, so it passes only because hosts are
// tried first. `3.5` fails because a last label must start with a letter and an IPv4 address needs
// four numbers.
for (const [typed, expected] of [
  [' Example.com ', 'https://example.com/'],
  ['example.com:8080/a?b#c', 'https://example.com:8080/a?b#c'],
  ['localhost:3000', 'https://localhost:3000/'],
  ['127.0.0.1', 'https://127.0.0.1/'],
  ['[::1]:80/x', 'https://[::1]:80/x'],
  ['http://intranet', 'http://intranet/'],
  ['https://bücher.example/', 'https://xn--bcher-kva.example/'],
  ['bücher.example/a', 'https://xn--bcher-kva.example/a'],
  ['例え.テスト', 'https://xn--r8jz45g.xn--zckzah/'],
  ['', NO_ADDRESS],
  ['bicycle', NO_ADDRESS],
  ['best bikes.com', NO_ADDRESS],
  ['-a.com', NO_ADDRESS],
  ['3.5', NO_ADDRESS],
  ['ftp://a.example', 'Only web addresses that start with http:// or https:// open here.'],
  ['javascript:alert(1)', 'Only web addresses that start with http:// or https:// open here.'],
  [`a.example/${'x'.repeat(8192)}`, 'That address is too long.'],
] as const) {
  test(`what is typed as an address: ${typed.slice(0, 30)}`, () => {
    const { url, problem } = normalizeAddress(typed)
    // A result has either a URL or a problem, so `??` picks the one that is there.
    assert.equal(url ?? problem, expected)
  })
}
