/*
 * Checks how the remembered channel outlives the build that wrote it. The steps share one folder
 * and their order matters: a release finds no file, a beta build writes one, and the same release
 * then follows it.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { openTestFolder } from '../../storage/testLibrary.ts'
import {
  followRememberedChannel,
  UPDATE_CHANNEL_FILE,
  updatesIncludePrereleases,
} from './channel.ts'

test('a release follows the channel of a pre-release that ran here before', (t) => {
  const folder = openTestFolder(t)
  assert.equal(followRememberedChannel(folder, '2.1.0'), 'latest')
  assert.equal(updatesIncludePrereleases(folder, '2.1.0'), false)
  // True because of the version alone: this function reads the file but doesn't write it.
  assert.equal(updatesIncludePrereleases(folder, '2.1.0-beta.3'), true)
  assert.equal(followRememberedChannel(folder, '2.1.0-beta.3'), 'beta')
  assert.equal(readFileSync(join(folder, UPDATE_CHANNEL_FILE), 'utf8'), 'beta\n')
  assert.equal(followRememberedChannel(folder, '2.1.0'), 'beta')
  assert.equal(updatesIncludePrereleases(folder, '2.1.0'), true)
})
