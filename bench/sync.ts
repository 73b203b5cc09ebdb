import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { DatabaseSync } from 'node:sqlite'
import { setDataFolder } from '../src/main/dataFolder.ts'
import { createBlock, updateBlock } from '../src/main/library/blocks/blocks.ts'
import { closeDb, getDb } from '../src/main/storage/database.ts'
import { forgetContentKey, initContentKey } from '../src/main/storage/encryption.ts'
import { testKeystore } from '../src/main/storage/testLibrary.ts'
import { withTransaction } from '../src/main/storage/transactions.ts'
import { SharedFolder } from '../src/main/sync/folder/sharedFolder.ts'
import { initSodium, verifyValue } from '../src/main/sync/format/crypto.ts'
import type { DeviceKeys } from '../src/main/sync/format/ids.ts'
import { PAGE_LIMIT_BYTES, pagePath } from '../src/main/sync/format/layout.ts'
import {
  type ChangeLine,
  decodeChange,
  encodeChange,
  pageName,
  parsePage,
  verifyChange,
} from '../src/main/sync/format/pages.ts'
import { recordFileBytes, recordPath } from '../src/main/sync/format/records.ts'
import { installSyncHost } from '../src/main/sync/host.ts'
import { advanceChain } from '../src/main/sync/members/chain.ts'
import { openEpochKeys } from '../src/main/sync/members/epochKeys.ts'
import { byPc, foundLibrary, newPerson, nextVersion } from '../src/main/sync/members/testTeam.ts'
import { cacheTag } from '../src/main/sync/pages/others/pageTags.ts'
import { syncLibrary } from '../src/main/sync/pass.ts'
import { foundLibraries, joinLibraries } from '../tests/prove/sync/founding.ts'
import { ownWork } from './report.ts'

const ITEMS = 10_000
const LARGE_FOLDER_PAGES = 500
const RECORDS = 1000
/** A team library: in the personal one, each item also sends its history. */
const LIBRARY = 'team'

/** What it costs to keep a library in step, and for how long nobody else gets an answer meanwhile. */
export async function benchSync(): Promise<void> {
  await initSodium()
  installSyncHost({
    keystore: testKeystore,
    now: () => new Date(),
    openFolder: (root) => new SharedFolder(root),
    takesPreReleases: () => false,
    copyDeleted: async () => {},
  })
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-bench-'))
  try {
    await benchPages(folder)
    await benchRecords()
  } finally {
    closeDb()
    forgetContentKey()
    installSyncHost(null)
    rmSync(folder, { recursive: true })
  }
}

async function benchPages(folder: string) {
  const root = join(folder, 'shared')
  mkdirSync(root)
  const { pcs, libraries } = foundLibraries()
  const library = { ...libraries.find(({ id }) => id === LIBRARY)!, root }
  const [writer, reader] = [pcs[0], pcs[2]]
  const epochKey = openEpochKeys(library.chain.at(-1)!, writer.deviceId, writer)!.get(1)!
  const own = join(root, 'pages', writer.deviceId)

  startPc(join(folder, 'writer'), writer, library)
  withTransaction(getDb(), () => {
    for (let index = 0; index < ITEMS; index++) createBlock(blockOf(index), LIBRARY)
  })
  const publish = await measure(async () => {
    while (waitingChanges() > 0) await syncLibrary(LIBRARY)
  })
  const lines = linesIn(own)
  const payloads = lines.map((line) => decodeChange(line, epochKey) as { payload: object })
  const seal = await measure(() => {
    const sealed = lines.map(({ h }, index) =>
      encodeChange(h, payloads[index].payload, epochKey, writer.signPrivateKey),
    )
    writeFileSync(join(folder, 'sealed'), JSON.stringify(sealed), { flush: true })
  })
  print('publish 10,000 items', publish, seal, 'sealing and writing the same lines')

  startPc(join(folder, 'reader'), reader, library)
  const read = await measure(() => syncLibrary(LIBRARY))
  const check = await measure(() => storeLines(join(folder, 'bare.db'), own, writer, epochKey))
  print('read them for the first time', read, check, 'reading, checking and storing the same lines')

  await growFolder(root, pcs[1])
  const { id } = getDb().prepare('SELECT id FROM blocks LIMIT 1').get() as { id: string }
  updateBlock(id, { content: 'edited' }, LIBRARY)
  const edit = await measure(() => syncLibrary(LIBRARY))
  const shared = new SharedFolder(root)
  const list = await measure(async () => {
    readdirSync(root, { recursive: true })
    await shared.write(pagePath(reader.deviceId, 'bare'), Buffer.alloc(1000), 'replace')
  })
  print('send one edit, with 500 MB of pages', edit, list, 'reading their names and writing a page')
}

/** A chain of member lists, as a computer reads it that joins. */
async function benchRecords() {
  const ana = newPerson()
  const { lib, first } = foundLibrary(ana)
  const versions = [first]
  for (let index = 1; index < RECORDS; index++) {
    const rename = { type: 'rename', name: `Team ${index}` } as const
    versions.push(nextVersion(lib, versions.at(-1)!, byPc(ana.pcs[0]), [rename]))
  }
  const files = versions.map(({ record }) => {
    const bytes = recordFileBytes(record)
    return { path: recordPath(record), bytes, read: async () => bytes }
  })
  const read = await measure(() => advanceChain({ lib, deviceId: null, held: [], files }))
  const check = await measure(() => {
    for (const { bytes } of files) {
      const record = JSON.parse(new TextDecoder().decode(bytes))
      if (!verifyValue(record, ana.pcs[0].signPublicKey)) throw new Error('A record is damaged.')
    }
  })
  print(
    'read a chain of 1,000 member lists',
    read,
    check,
    'reading them and checking their signatures',
  )
}

/** Opens the new data folder of a member's computer. */
function startPc(
  dataFolder: string,
  keys: DeviceKeys,
  library: Parameters<typeof joinLibraries>[2][number],
) {
  closeDb()
  forgetContentKey()
  mkdirSync(dataFolder)
  setDataFolder(dataFolder)
  initContentKey(testKeystore)
  joinLibraries(dataFolder, keys, [library])
}

function blockOf(index: number) {
  const text = `Write for the reader of block ${index}, in plain words and without any praise. `
  return { type: 'Task', name: `Block ${index}`, content: text.repeat(10) }
}

function waitingChanges(): number {
  return Number(getDb().prepare('SELECT count(*) AS rows FROM sync_outbox').get()?.rows)
}

function linesIn(folder: string): ChangeLine[] {
  return readdirSync(folder).flatMap((page) => parsePage(readFileSync(join(folder, page))).lines)
}

/** The least that reading can be: each line checked, opened and stored as it is. */
function storeLines(path: string, folder: string, author: DeviceKeys, epochKey: Uint8Array) {
  const db = new DatabaseSync(path)
  db.exec('CREATE TABLE lines (seq INTEGER PRIMARY KEY, payload TEXT); BEGIN')
  const insert = db.prepare('INSERT INTO lines VALUES (?, ?)')
  for (const line of linesIn(folder)) {
    if (!verifyChange(line, author.signPublicKey)) throw new Error('A line is damaged.')
    insert.run(line.h.seq, JSON.stringify(decodeChange(line, epochKey)))
  }
  db.exec('COMMIT')
  db.close()
}

/** Another computer's pages of many years, all of them read long ago. */
async function growFolder(root: string, { deviceId }: DeviceKeys) {
  mkdirSync(join(root, 'pages', deviceId))
  const bytes = Buffer.alloc(PAGE_LIMIT_BYTES)
  for (let number = 1; number <= LARGE_FOLDER_PAGES; number++) {
    writeFileSync(join(root, pagePath(deviceId, pageName('2031-01-01', number))), bytes)
  }
  const files = await new SharedFolder(root).list(`pages/${deviceId}`)
  withTransaction(getDb(), () => {
    for (const { path, tag } of files) cacheTag(LIBRARY, path, tag)
  })
}

type Measured = { ms: number; pauseMs: number }

async function measure(work: () => unknown): Promise<Measured> {
  const pauses = monitorEventLoopDelay({ resolution: 1 })
  pauses.enable()
  const before = ownWork()
  await work()
  const ms = ownWork() - before
  pauses.disable()
  return { ms, pauseMs: pauses.max / 1e6 }
}

function print(name: string, ours: Measured, bare: Measured, bareName: string) {
  const [oursMs, bareMs, pauseMs] = [ours.ms, bare.ms, ours.pauseMs].map((ms) => ms.toFixed(0))
  const ratio = (ours.ms / bare.ms).toFixed(1)
  console.log(
    `${name}: ${oursMs} ms, nobody waits longer than ${pauseMs} ms; ${bareName}: ${bareMs} ms; ratio ${ratio}`,
  )
}
