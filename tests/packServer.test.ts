import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { unpackServer } from '../scripts/packServer.ts'

test('the local model’s server is unpacked from the archive that its publisher names', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'pack-'))
  t.after(() => rmSync(folder, { recursive: true }))
  mkdirSync(join(folder, 'release'))
  for (const name of ['server', 'lib.so.1.2', 'more']) {
    writeFileSync(join(folder, 'release', name), name)
  }
  const archive = join(folder, 'server.tar.gz')
  execFileSync('tar', ['-czf', archive, '-C', folder, 'release'])
  const content = readFileSync(archive)
  const digest = createHash('sha256').update(content).digest('hex')
  const build = {
    asset: 'server.tar.gz',
    bytes: content.length,
    sha256: null,
    root: 'release/',
    binary: 'server',
    files: ['server', { from: 'lib.so.1.2', to: 'lib.so.1' }],
  }
  const place = join(folder, 'resources', 'server')
  const unpack = (given: string | undefined, pinned: string | null = null) =>
    unpackServer(archive, given, { ...build, sha256: pinned }, place)

  const other = '0'.repeat(64)
  assert.throws(() => unpack(undefined), /Add the SHA-256 digest/)
  assert.throws(() => unpack(other), /isn't the archive/)
  assert.throws(() => unpack(digest, other), /isn't the archive/)
  assert.throws(() => unpackServer(archive, digest, { ...build, bytes: 1 }, place), /has 1 bytes/)

  unpack(`sha256:${digest.toUpperCase()}`)
  assert.deepEqual(readdirSync(place).sort(), ['lib.so.1', 'server'])
})
