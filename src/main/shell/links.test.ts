/*
 * Checks that the scheme alone decides whether an address is opened outside.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isOpenableExternalUrl } from './links.ts'

test('only web pages and e-mail open outside', () => {
  // Capitals don't matter, as parsing puts the scheme in lower case.
  for (const address of ['https://a.example', 'HTTP://a.example', 'mailto:a@b.example']) {
    assert.ok(isOpenableExternalUrl(address), address)
  }
  for (const address of [
    'ftp://a.example',
    'file:///etc/passwd',
    'javascript:1',
    'a.example',
    '',
  ]) {
    assert.ok(!isOpenableExternalUrl(address), address)
  }
})
