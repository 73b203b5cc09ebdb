import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setDataFolder } from '../src/main/dataFolder.ts'
import { closeDb, getDb } from '../src/main/storage/database.ts'
import { forgetContentKey, initContentKey } from '../src/main/storage/encryption.ts'
import { testKeystore } from '../src/main/storage/testLibrary.ts'
import { withTransaction } from '../src/main/storage/transactions.ts'
import { getLibrariesOverview } from '../src/main/sync/answers/overview.ts'
import { SharedFolder } from '../src/main/sync/folder/sharedFolder.ts'
import { canonicalBytes } from '../src/main/sync/format/canonical.ts'
import { initSodium } from '../src/main/sync/format/crypto.ts'
import { LIBRARY_FILE, pagePath } from '../src/main/sync/format/layout.ts'
import { pageName } from '../src/main/sync/format/pages.ts'
import { installSyncHost } from '../src/main/sync/host.ts'
import {
  addMember,
  byPc,
  foundLibrary,
  newPerson,
  nextVersion,
} from '../src/main/sync/members/testTeam.ts'
import { cacheTag } from '../src/main/sync/pages/others/pageTags.ts'
import { syncLibrary } from '../src/main/sync/pass.ts'
import { joinLibraries, libraryFile } from '../tests/prove/sync/founding.ts'
import type { Report } from './report.ts'

const LIBRARIES = 10
const RECORDS = 1000
const PAGES = 10_000

/** What shared libraries cost while nothing happens in them: the window asks every three seconds. */
export async function benchQuietSync(report: Report): Promise<void> {
  await initSodium()
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-bench-'))
  let reads = 0
  installSyncHost({
    keystore: testKeystore,
    now: () => new Date(),
    openFolder: (root) => {
      const shared = new SharedFolder(root)
      const { read } = shared
      shared.read = (...args) => {
        reads++
        return read.apply(shared, args)
      }
      return shared
    },
    takesPreReleases: () => false,
    copyDeleted: async () => {},
  })
  try {
    const { ids, writer } = openLibraries(folder)
    await report(
      'overview of 10 libraries with 1,000 member lists each',
      getLibrariesOverview,
      () => ids.map(bareStatus),
      'its queries',
    )

    const [id] = ids
    await fillFolder(join(folder, id), id, writer)
    await syncLibrary(id)
    const pages = join(folder, id, 'pages', writer)
    await report(
      'pass over an unchanged folder of 10,000 pages',
      () => syncLibrary(id),
      () => readdirSync(pages),
      'reading their names',
    )
    reads = 0
    await syncLibrary(id)
    console.log(`  for which it reads ${reads} file`)
  } finally {
    closeDb()
    forgetContentKey()
    installSyncHost(null)
    rmSync(folder, { recursive: true })
  }
}

/** All with the same member list, which is the first one's. */
function openLibraries(folder: string): { ids: string[]; writer: string } {
  const [ana, dan] = [newPerson(), newPerson()]
  const { lib, first } = foundLibrary(ana)
  const versions = [first]
  for (let number = 1; number < RECORDS; number++) {
    const rename = { type: 'rename', name: `Team ${number}` } as const
    const ops = number === 1 ? [addMember(lib, dan, 'editor')] : [rename]
    versions.push(nextVersion(lib, versions.at(-1)!, byPc(ana.pcs[0]), ops))
  }
  const chain = versions.map(({ record }) => record)
  const libraries = Array.from({ length: LIBRARIES }, (_, index) => {
    const id = `team ${index}`
    const file = libraryFile(index === 0 ? lib : { ...lib, libraryId: id }, ana)
    mkdirSync(join(folder, id))
    writeFileSync(join(folder, id, LIBRARY_FILE), canonicalBytes(file))
    return { id, file, chain, root: join(folder, id) }
  })
  const dataFolder = join(folder, 'data')
  mkdirSync(dataFolder)
  setDataFolder(dataFolder)
  initContentKey(testKeystore)
  joinLibraries(dataFolder, ana.pcs[0], libraries)
  return { ids: libraries.map(({ id }) => id), writer: dan.pcs[0].deviceId }
}

/** Pages that were read long ago. */
async function fillFolder(root: string, libraryId: string, writer: string) {
  mkdirSync(join(root, 'pages', writer), { recursive: true })
  for (let number = 1; number <= PAGES; number++) {
    const day = `2021-01-${String(1 + Math.floor(number / 1000)).padStart(2, '0')}`
    writeFileSync(join(root, pagePath(writer, pageName(day, 1 + (number % 1000)))), 'page')
  }
  const files = await new SharedFolder(root).list(`pages/${writer}`)
  withTransaction(getDb(), () => {
    for (const { path, tag } of files) cacheTag(libraryId, path, tag)
  })
}

function bareStatus(libraryId: string) {
  return [
    'SELECT * FROM libraries WHERE id = ?',
    'SELECT * FROM sync_libraries WHERE library_id = ?',
    'SELECT * FROM sync_issues WHERE library_id = ? ORDER BY first_seen',
    'SELECT total(last_seq) FROM sync_applied WHERE library_id = ?',
  ].map((sql) => getDb().prepare(sql).all(libraryId))
}
