import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setDataFolder } from '../src/main/dataFolder.ts'
import { createBlock, updateBlock } from '../src/main/library/blocks/blocks.ts'
import { blocksSince, listBlocks, listPrompts } from '../src/main/library/listReads.ts'
import { createPrompt } from '../src/main/library/prompts/prompts.ts'
import { resolvePromptText } from '../src/main/library/prompts/resolve.ts'
import { searchLibrary } from '../src/main/library/search.ts'
import { clearVariableNamesCache } from '../src/main/library/variableNamesCache.ts'
import {
  getUnresolvedVariables,
  getVariablesWithUsedBy,
} from '../src/main/library/variableReports.ts'
import { createVariable } from '../src/main/library/variables.ts'
import { closeDb, getDb } from '../src/main/storage/database.ts'
import { decryptString, encryptString, initContentKey } from '../src/main/storage/encryption.ts'
import { testKeystore } from '../src/main/storage/testLibrary.ts'
import { withTransaction } from '../src/main/storage/transactions.ts'
import type { BlockRef } from '../src/shared/items.ts'
import type { Report } from './text.ts'

const BLOCKS = 10_000
const PROMPTS = 2_000
const VARIABLES = 500
const LIBRARY = ['local']

export async function benchLibrary(report: Report): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-bench-'))
  setDataFolder(folder)
  initContentKey(testKeystore)
  try {
    const bigPromptId = withTransaction(getDb(), fillLibrary)
    closeDb() // Opened again, it is as after a start.
    await benchTexts(report, join(folder, 'bare.db'))
    await benchReads(report, bigPromptId)
    await benchLists(report)
  } finally {
    closeDb()
    rmSync(folder, { recursive: true })
  }
}

async function benchLists(report: Report) {
  await report(
    'list 10,000 blocks',
    () => listBlocks(LIBRARY, false),
    () => readRows('blocks'),
    'their bare rows, decrypted',
  )
  await report(
    'list 2,000 prompts',
    () => listPrompts(LIBRARY, false),
    () => [readRows('prompts'), readRatingsOfUsedBlocks()],
    'their bare rows, decrypted, and the ratings of their blocks',
  )
  await report(
    'list 500 variables with their uses',
    () => getVariablesWithUsedBy(LIBRARY),
    readEverything,
    'the bare rows of the library, decrypted',
  )

  const { cursor, items } = blocksSince(LIBRARY, false, '')
  updateBlock(items[0]!.id, { name: 'Renamed' })
  await report(
    'list the one block of 10,000 that has changed',
    () => blocksSince(LIBRARY, false, cursor),
    readIdsAndUses,
    'the bare ids in order and the prompts that use blocks',
  )
}

async function benchReads(report: Report, bigPromptId: string) {
  const bareName = 'the bare rows of the library, decrypted'
  const search = () => searchLibrary({ query: 'block 77' }, LIBRARY)
  await report('search the library', search, readEverything, bareName)

  const reportUnresolved = () => getUnresolvedVariables(LIBRARY)
  const reportFirst = () => {
    clearVariableNamesCache()
    return reportUnresolved()
  }
  await report('report unresolved variables first', reportFirst, readEverything, bareName)
  await report('report unresolved variables again', reportUnresolved, readEverything, bareName)

  await report(
    'resolve a prompt of 100 blocks',
    () => resolvePromptText(bigPromptId),
    () => [readRows('blocks', `id IN (${USED_BLOCKS} WHERE name = 'Big')`), readRows('variables')],
    'the bare rows of its blocks and of all variables, decrypted',
  )
}

/** Ours against the same bytes through the bare cipher and the bare table. */
async function benchTexts(report: Report, path: string) {
  const texts = Array.from({ length: BLOCKS }, (_, index) => textOf(index))
  const key = randomBytes(32)
  const bare = new DatabaseSync(path)
  for (const db of [getDb(), bare]) db.exec('CREATE TABLE bench (id INTEGER PRIMARY KEY, text)')
  const insertOurs = getDb().prepare('INSERT OR REPLACE INTO bench VALUES (?, ?)')
  const insertBare = bare.prepare('INSERT OR REPLACE INTO bench VALUES (?, ?)')
  await report(
    'encrypt, write and read 10,000 texts',
    () => {
      withTransaction(getDb(), () => {
        for (const [id, text] of texts.entries()) insertOurs.run(id, encryptString(text))
      })
      const rows = getDb().prepare('SELECT text FROM bench').all()
      return rows.map((row) => decryptString(String(row.text)))
    },
    () => {
      bare.exec('BEGIN')
      for (const [id, text] of texts.entries()) insertBare.run(id, bareEncrypt(key, text))
      bare.exec('COMMIT')
      const rows = bare.prepare('SELECT text FROM bench').all()
      return rows.map((row) => bareDecrypt(key, row.text as Uint8Array))
    },
    'bare AES and SQLite on the same bytes',
  )
  bare.close()
}

function bareEncrypt(key: Buffer, text: string): Buffer {
  const nonce = randomBytes(12)
  const cipher = createCipheriv('aes-256-gcm', key, nonce)
  return Buffer.concat([nonce, cipher.update(text, 'utf8'), cipher.final(), cipher.getAuthTag()])
}

function bareDecrypt(key: Buffer, bytes: Uint8Array): string {
  const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(0, 12))
  decipher.setAuthTag(bytes.subarray(-16))
  return decipher.update(bytes.subarray(12, -16), undefined, 'utf8') + decipher.final('utf8')
}

/** Gives the id of the prompt that has 100 blocks. */
function fillLibrary(): string {
  for (let index = 0; index < VARIABLES; index += 1) {
    createVariable({ name: `variable ${index}`, value: `the value ${index}` })
  }
  const refs = Array.from({ length: BLOCKS }, (_, index): BlockRef => {
    const type = index % 3 === 0 ? 'Role' : 'Task'
    const block = createBlock({ type, name: `Block ${index}`, content: textOf(index), tags: ['a'] })
    return { blockId: block.id, includeName: true, includeType: false }
  })
  const fields = { description: 'A prompt of the benchmark', tags: ['a', 'b'] }
  for (let index = 1; index < PROMPTS; index += 1) {
    const name = `Prompt ${index}`
    if (index % 2 === 0) {
      createPrompt({ ...fields, name, saveMode: 'static', staticText: textOf(index) })
    } else {
      const start = (index * 5) % (BLOCKS - 8)
      createPrompt({
        ...fields,
        name,
        saveMode: 'dynamic',
        blockRefs: refs.slice(start, start + 8),
      })
    }
  }
  const blockRefs = refs.slice(0, 100)
  return createPrompt({ ...fields, name: 'Big', saveMode: 'dynamic', blockRefs }).id
}

/** About 800 characters, with two variables; one text in fifty has an unknown one. */
function textOf(index: number): string {
  const name = index % 50 === 0 ? `unknown ${index}` : `variable ${index % VARIABLES}`
  const words = `Write for the reader of block ${index}, in plain words and without any praise. `
  return `${words.repeat(5)}{{${name}}}\n${words.repeat(5)}{{variable ${(index * 7) % VARIABLES}}}`
}

const TEXT_COLUMNS = {
  blocks: ['content'],
  prompts: ['static_text'],
  variables: ['value', 'choices', 'choice_labels'],
}
const USED_BLOCKS = "SELECT value ->> 'blockId' FROM prompts, json_each(prompts.block_ids)"

function readRows(table: keyof typeof TEXT_COLUMNS, condition = 'TRUE') {
  const rows = getDb().prepare(`SELECT * FROM ${table} WHERE ${condition}`).all()
  for (const row of rows) {
    for (const column of TEXT_COLUMNS[table]) {
      if (row[column] !== null) row[column] = decryptString(String(row[column]))
    }
  }
  return rows
}

function readEverything() {
  return [readRows('blocks'), readRows('prompts'), readRows('variables')]
}

function readRatingsOfUsedBlocks() {
  return getDb().prepare(`SELECT id, rating FROM blocks WHERE id IN (${USED_BLOCKS})`).all()
}

function readIdsAndUses() {
  const db = getDb()
  return [
    db.prepare('SELECT id FROM blocks ORDER BY created_at, rowid').all(),
    db.prepare("SELECT id, name, block_ids FROM prompts WHERE save_mode = 'dynamic'").all(),
  ]
}
