/*
 * Checks how links are read, how one is found among the arguments of a start, and when the system
 * is told about them. The last part writes real files, but into a temporary folder.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { findDeepLinkArg, parseDeepLink, registerLinks } from './deepLinks.ts'

// Query and fragment are dropped, and `a%20b/c` is decoded to `a b/c` with its slash kept. The
// escape `%E0%A4%A` is cut off, so decoding throws, which gives null and no error.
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

const skip = process.platform !== 'linux' // elsewhere the system keeps them in no file

test('a copy beside the library of the person takes no links', { skip }, async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'links-'))
  t.after(() => rmSync(home, { recursive: true }))
  const env = { PATH: '', HOME: home, XDG_DATA_HOME: join(home, 'share') }
  // This call has to come first: the folder doesn't exist yet, so its absence afterwards shows
  // that nothing was written.
  await registerLinks({ ...env, BRINDLEWICK_USER_DATA_DIR: '/elsewhere' })
  assert.ok(!existsSync(env.XDG_DATA_HOME))
  await registerLinks(env)
  assert.ok(existsSync(join(env.XDG_DATA_HOME, 'applications', 'brindlewick-links.desktop')))
})
