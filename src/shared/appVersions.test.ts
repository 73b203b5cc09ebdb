import assert from 'node:assert/strict'
import { test } from 'node:test'
import { compareAppVersions } from './appVersions.ts'

test('versions rank from a first try to the finished release', () => {
  const ranked = [
    '1.2.3-1',
    '1.2.3-alpha',
    '1.2.3-alpha.1',
    '1.2.3-alpha.beta',
    '1.2.3-beta.2',
    '1.2.3-beta.11',
    '1.2.3',
    '1.9.9',
    '1.10.0',
  ]
  for (const [index, version] of ranked.entries()) {
    const older = ranked.filter((other) => compareAppVersions(other, version) < 0)
    assert.deepEqual(older, ranked.slice(0, index))
  }
  assert.equal(compareAppVersions('1.2.3+a', '1.2.3+b-1'), 0)
})
