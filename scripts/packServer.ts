// Fills the folder of the local model's server program from the archive of its release:
//
//   node scripts/run.js scripts/packServer.ts ARCHIVE [DIGEST]
//
// DIGEST is the archive's SHA-256 as its publisher gives it. Once release.ts pins one, that counts.

import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { copyFileSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join, resolve } from 'node:path'
import {
  buildOfArchive,
  keptName,
  type PinnedServerBuild,
  runtimeDir,
} from '../src/main/ai/local/release.ts'

if (import.meta.main) {
  const [archive = '', digest] = process.argv.slice(2)
  const [platform, build] = buildOfArchive(basename(archive))
  const folder = runtimeDir('processor', platform)
  unpackServer(archive, digest, build, folder)
  console.log(`The server program is in ${folder}.`)
}

export function unpackServer(
  archive: string,
  givenDigest: string | undefined,
  build: PinnedServerBuild,
  folder: string,
) {
  // As the release's page has it copied: "sha256:" and the digest.
  const expected = build.sha256 ?? givenDigest?.toLowerCase().replace(/^sha256:/, '')
  if (!expected) {
    throw new Error(
      'Add the SHA-256 digest of the archive, as the page from which you downloaded it gives it.',
    )
  }
  const bytes = readFileSync(archive)
  if (bytes.length !== build.bytes) {
    throw new Error(`${build.asset} has ${build.bytes} bytes, this file ${bytes.length}.`)
  }
  const digest = createHash('sha256').update(bytes).digest('hex')
  if (digest !== expected) {
    throw new Error(`This isn't the archive that was published: its digest is ${digest}.`)
  }

  const unpacked = mkdtempSync(join(tmpdir(), 'server-'))
  try {
    const tar = ['-xf', resolve(archive), '-C', unpacked]
    const { status } = spawnSync('tar', tar, { stdio: 'inherit' })
    if (status !== 0) throw new Error('The archive can’t be unpacked.')
    mkdirSync(folder, { recursive: true })
    for (const file of build.files) {
      const from = typeof file === 'string' ? file : file.from
      copyFileSync(join(unpacked, build.root, from), join(folder, keptName(file)))
    }
  } finally {
    rmSync(unpacked, { recursive: true })
  }
}
