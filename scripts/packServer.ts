// Fills the folder of the local model's server program from the archive of its release:
//
//   node scripts/run.js scripts/packServer.ts ARCHIVE [PLATFORM]
//
// An archive whose digest isn't pinned in src/main/ai/local/release.ts is refused.

import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { copyFileSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join, resolve } from 'node:path'
import { keptName, pinnedBuild, platformKey, runtimeDir } from '../src/main/ai/local/release.ts'

const [archive = '', platform = platformKey()] = process.argv.slice(2)
const build = pinnedBuild(platform)
if (!build) throw new Error(`No build is pinned for ${platform}.`)
if (basename(archive) !== build.asset)
  throw new Error(`The archive for ${platform} is ${build.asset}.`)
if (!build.sha256) {
  throw new Error(
    `The digest of ${build.asset} isn't pinned. Take it from who publishes the archive.`,
  )
}
const bytes = readFileSync(archive)
const digest = createHash('sha256').update(bytes).digest('hex')
if (digest !== build.sha256) throw new Error(`${build.asset} isn't the pinned archive: ${digest}`)

const unpacked = mkdtempSync(join(tmpdir(), 'server-'))
try {
  const { status } = spawnSync('tar', ['-xf', resolve(archive), '-C', unpacked], {
    stdio: 'inherit',
  })
  if (status !== 0) throw new Error('The archive can’t be unpacked.')
  const folder = runtimeDir('processor', platform)
  mkdirSync(folder, { recursive: true })
  for (const file of build.files) {
    const from = typeof file === 'string' ? file : file.from
    copyFileSync(join(unpacked, build.root, from), join(folder, keptName(file)))
  }
  console.log(`${build.files.length} files are in ${folder}.`)
} finally {
  rmSync(unpacked, { recursive: true })
}
