import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { setDataFolder } from '../../src/main/dataFolder.ts'
import { closeDb, getDb } from '../../src/main/storage/database.ts'
import {
  decryptString,
  forgetContentKey,
  initContentKey,
} from '../../src/main/storage/encryption.ts'
import { testKeystore } from '../../src/main/storage/testLibrary.ts'

const WRITER = fileURLToPath(new URL('killedWriter.ts', import.meta.url))
/** Long enough for a first start and some hundred saves. */
const LONGEST_LIFE_MS = 250
/** So that making a new library is cut short too, not only writing to an old one. */
const ROUNDS_IN_ONE_LIBRARY = 3

/**
 * Kills a writing program at random moments. Whatever it had answered must be there when
 * the library opens again, and of the save that was cut short nothing or all.
 */
export async function proveKills(rounds: number) {
  for (let done = 0; done < rounds; done += ROUNDS_IN_ONE_LIBRARY) {
    const folder = mkdtempSync(join(tmpdir(), 'brindlewick-kill-'))
    try {
      await killRepeatedly(folder, Math.min(ROUNDS_IN_ONE_LIBRARY, rounds - done))
    } finally {
      rmSync(folder, { recursive: true })
    }
  }
}

async function killRepeatedly(folder: string, rounds: number) {
  let saved = 0
  for (let round = 0; round < rounds; round++) {
    const answered = await writeUntilKilled(folder)
    const found = countWholeSaves(folder)
    const least = Math.max(saved, answered)
    assert.ok(
      found === least || found === least + 1,
      `${least} saves were answered and ${found} are there`,
    )
    saved = found
  }
}

/** Gives the number of the last save that the program answered, 0 for none. */
async function writeUntilKilled(folder: string): Promise<number> {
  const writer = spawn(process.execPath, [WRITER, folder], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  let answers = ''
  writer.stdout.setEncoding('utf8').on('data', (text: string) => {
    if (answers === '') setTimeout(() => writer.kill('SIGKILL'), Math.random() * LONGEST_LIFE_MS)
    answers += text
  })
  const signal = await new Promise((resolve, reject) => {
    writer.on('error', reject)
    writer.on('close', (_code, signal) => resolve(signal))
  })
  assert.equal(signal, 'SIGKILL', 'the program ended by itself')
  return Number(answers.trimEnd().split('\n').at(-1)!.replace('ready', '0'))
}

function countWholeSaves(folder: string): number {
  setDataFolder(folder)
  initContentKey(testKeystore)
  try {
    const db = getDb()
    assert.equal(db.prepare('PRAGMA integrity_check').get()?.integrity_check, 'ok')
    const rows = db
      .prepare(`
        SELECT f.id, b.content, b.updated_by AS stamp, v.content AS version FROM folders f
        FULL JOIN blocks b ON b.folder_id = f.id FULL JOIN block_versions v ON v.block_id = b.id
        ORDER BY CAST(f.id AS INTEGER)`)
      .all()
    for (const [index, { id, content, stamp, version }] of rows.entries()) {
      const save = [id, content, version].map((text) => decryptString(String(text)))
      assert.deepEqual([...save, stamp !== null], [...Array(3).fill(String(index + 1)), true])
    }
    return rows.length
  } finally {
    closeDb()
    forgetContentKey()
  }
}
