/*
 * Proves backups in two ways: a child program is killed at random moments and the library and
 * backups it leaves are examined, and one large backup is watched for the memory it takes. Both
 * work in temporary folders that are removed afterwards, and open the library in this process, one
 * at a time. The child reports numbers on its output, and the last of them is what the library and
 * the newest backup are measured against.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { openBackupContents } from '../../src/main/backup/contents.ts'
import { listBackups } from '../../src/main/backup/listing.ts'
import { runBackup } from '../../src/main/backup/run.ts'
import { updateBackupSettings } from '../../src/main/backup/settings.ts'
import { createBlock, getBlocks, updateBlock } from '../../src/main/library/blocks/blocks.ts'
import { createExpectedOutput } from '../../src/main/library/expectedOutputs.ts'
import { getDb } from '../../src/main/storage/database.ts'
import { listLibraries } from '../../src/main/storage/libraries.ts'
import { withTransaction } from '../../src/main/storage/transactions.ts'
import { Random } from '../support/random.ts'
import { closeComputer, KEPT_BACKUPS, openComputer, TEAM_BLOCKS } from './backupComputer.ts'

const KILLED = fileURLToPath(new URL('killedBackups.ts', import.meta.url))
const LONGEST_LIFE_MS = 1000

/**
 * Kills a program while it backs up and restores: the library and the newest backup have it all, and
 * every backup in the folder opens.
 */
export async function proveKilledBackups(kills: number, seed = 1) {
  // The seed repeats the delays, though not the exact step at which a kill hits.
  const random = new Random(seed)
  await inNewFolders(async (dataFolder, folder) => {
    // How many backups the round before left. All rounds share the folders, so each child goes on
    // from what the last kill left behind.
    let left = 0
    for (let kill = 0; kill < kills; kill++) {
      const answered = await runUntilKilled([dataFolder, folder], random.below(LONGEST_LIFE_MS))
      await openComputer(dataFolder)
      try {
        const kept = getBlocks('local').length
        // There may be more than was answered: a block can be stored and the program killed before
        // it says so.
        assert.ok(kept >= answered, `Of ${answered} blocks, ${kept} are left.`)
        // The first one may have been killed while it filled its team library.
        const restored = listLibraries().filter(({ name }) => name.endsWith('(restored)'))
        for (const { id } of restored) assert.equal(getBlocks(id).length, TEAM_BLOCKS)
        const files = await listBackups(folder)
        const counts: number[] = []
        for (const { fileName } of files) {
          const { libraries } = await openBackupContents({ folder, fileName })
          counts.push(libraries[0].counts.blocks)
        }
        // The 0 stands in when there are no files, where `Math.max` alone would give -Infinity. A
        // child killed before its first answer passes that way.
        const newest = Math.max(0, ...counts)
        assert.ok(newest >= answered, `${answered} blocks were backed up, and ${newest} are there.`)
        // One that was killed after it wrote its file, and before the oldest went, leaves one more.
        const most = (answered > 0 ? KEPT_BACKUPS : left) + 1
        assert.ok(files.length <= most, `${files.length} backups are left, and not ${most}.`)
        left = files.length
      } finally {
        closeComputer()
      }
    }
  })
}

interface LargeLibrary {
  blocks: number
  /**
   * Counts the first text too: 3 means one creation and two updates.
   */
  versionsOfEach: number
  attachmentMegabytes: number
}

/** Backs up a large library, and gives by how many megabytes the program grew meanwhile. */
export async function measureLargeBackup({
  blocks,
  versionsOfEach,
  attachmentMegabytes,
}: LargeLibrary): Promise<number> {
  return inNewFolders(async (dataFolder, folder) => {
    await openComputer(dataFolder)
    try {
      fill(blocks, versionsOfEach, attachmentMegabytes)
      await updateBackupSettings({ folder })
      // Exists only if Node runs with `--expose-gc`. What `fill` left in memory should not be part
      // of the starting value.
      globalThis.gc?.()
      const before = process.memoryUsage().rss
      let most = before
      // Samples the peak, as the memory may be given back before the backup ends. The timer gets
      // its turn whenever the backup waits for something.
      const watch = setInterval(() => {
        most = Math.max(most, process.memoryUsage().rss)
      }, 20)
      const { fileName, status } = await runBackup()
      clearInterval(watch)
      assert.ok(fileName, status.lastError ?? 'There was no backup.')
      const grown = (most - before) / 1_000_000
      assert.ok(grown < MOST_GROWTH, `The program grew by ${grown} MB.`)
      return grown
    } finally {
      closeComputer()
    }
  })
}

const MEGABYTES_PER_FILE = 20
/**
 * In megabytes, like `grown`. Attachments that come to more than this can't all be held in memory
 * at once.
 */
const MOST_GROWTH = 400

function fill(blocks: number, versionsOfEach: number, megabytes: number) {
  const db = getDb()
  let first = ''
  withTransaction(db, () => {
    for (let index = 0; index < blocks; index++) {
      const content = `Text ${index} of a block that says what it is for. `.repeat(20)
      const { id } = createBlock({ type: 'Role', name: `Block ${index}`, content })
      // Keeps the id of the first block, to which all the files are attached.
      first ||= id
      for (let version = 1; version < versionsOfEach; version++) {
        updateBlock(id, { content: `${content} ${version}` })
      }
    }
  })
  for (let at = 0; at < megabytes; at += MEGABYTES_PER_FILE) {
    // Random bytes don't compress, so the backup has to carry their full size. The last file takes
    // the rest: 50 megabytes become files of 20, 20 and 10.
    const bytes = randomBytes(Math.min(MEGABYTES_PER_FILE, megabytes - at) * 1_000_000)
    createExpectedOutput('block', first, {
      content: 'With a file',
      aiTool: 'Chat',
      aiModel: 'A model',
      attachment: {
        filename: `${at}.bin`,
        mimeType: 'application/octet-stream',
        dataBase64: bytes.toString('base64'),
      },
    })
  }
}

/** Gives the last answer before it. */
async function runUntilKilled(args: string[], lifeMs: number): Promise<number> {
  const program = spawn(process.execPath, [KILLED, ...args], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  // Listens before the output is read, or the end could go by unheard. The signal is null if the
  // program exits by itself.
  const ended = new Promise((resolve) => program.on('close', (_code, signal) => resolve(signal)))
  let answered = 0
  // The life is counted from `ready`, so starting up takes nothing from it. The wait is not
  // awaited, which lets further answers be read until the kill closes the output.
  for await (const line of createInterface(program.stdout)) {
    if (line !== 'ready') answered = Number(line)
    else void wait(lifeMs).then(() => program.kill('SIGKILL'))
  }
  assert.equal(await ended, 'SIGKILL', 'the program ended by itself')
  return answered
}

async function inNewFolders<Result>(
  use: (dataFolder: string, backups: string) => Promise<Result>,
): Promise<Result> {
  const place = mkdtempSync(join(tmpdir(), 'brindlewick-backups-'))
  const [dataFolder, backups] = ['data', 'backups'].map((name) => join(place, name))
  mkdirSync(dataFolder)
  mkdirSync(backups)
  try {
    return await use(dataFolder, backups)
  } finally {
    rmSync(place, { recursive: true })
  }
}
