/*
 * Times the library's functions called directly on a filled database, each beside a plain read of
 * the same rows through `readTexts`. The order of the parts matters: the whole lists are read
 * while the library is as `fillLibrary` left it, then one block is changed for the news, another
 * part saves over and over, and the last adds a prompt. Saving has a report of its own, by the
 * clock.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setDataFolder } from '../src/main/dataFolder.ts'
import { updateBlock } from '../src/main/library/blocks/blocks.ts'
import { listNews, wholeList } from '../src/main/library/lists/listNews.ts'
import { listBlocks, listPrompts } from '../src/main/library/lists/listReads.ts'
import { createPrompt } from '../src/main/library/prompts/prompts.ts'
import { resolvePromptText } from '../src/main/library/prompts/resolve.ts'
import { searchLibrary } from '../src/main/library/search/search.ts'
import { clearVariableNamesCache } from '../src/main/library/variables/variableNamesCache.ts'
import {
  getUnresolvedVariables,
  unresolvedNews,
  wholeUnresolvedNews,
} from '../src/main/library/variables/variableReports.ts'
import { closeDb, getDb } from '../src/main/storage/database.ts'
import { decryptString, initContentKey } from '../src/main/storage/encryption.ts'
import { openKeystore } from '../src/platform/keystore.ts'
import { fillLibrary } from './fillLibrary.ts'
import { type Report, reportBy } from './report.ts'

const LIBRARY = ['local']

/** What the library's reads cost, without HTTP. */
export async function benchLibrary(report: Report): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-bench-'))
  try {
    fillLibrary(folder, 10_000)
    setDataFolder(folder)
    // The texts were encrypted under the key of this state folder, which `fillLibrary` has since
    // forgotten.
    initContentKey(openKeystore({ ...process.env, XDG_STATE_HOME: join(folder, 'state') }))
    await benchWholeReads(report)
    await benchNews(report)
    await benchSaving()
    await benchResolving(report)
  } finally {
    closeDb()
    rmSync(folder, { recursive: true })
  }
}

async function benchWholeReads(report: Report) {
  await report(
    'list 8,000 blocks',
    () => [...listBlocks(LIBRARY, false)].flat(),
    () => readTexts('blocks', 'content'),
    'their bare texts, decrypted',
  )
  await report(
    'list 2,000 prompts',
    () => [...listPrompts(LIBRARY, false)].flat(),
    () => [readTexts('prompts', 'static_text'), getDb().prepare('SELECT * FROM prompts').all()],
    'their bare rows, decrypted',
  )
  await report(
    'report unresolved variables first',
    () => {
      // Cleared within the job, so that each run is a first one and not just the first of them.
      clearVariableNamesCache()
      return getUnresolvedVariables(LIBRARY)
    },
    () => [readTexts('blocks', 'content'), readTexts('prompts', 'static_text')],
    'all texts, decrypted',
  )
  const texts = readTexts('blocks', 'content').map((text) => text.toLowerCase())
  await report(
    'search the library again',
    () => searchLibrary({ query: 'refund p' }, LIBRARY),
    () => texts.filter((text) => text.includes('refund p')),
    'one look at the bare texts',
  )
}

/** After one saved text among 10,000. */
async function benchNews(report: Report) {
  // Both cursors are taken before the block is changed. Taken afterwards, they would already
  // include the change and there would be no news to tell. The jobs ask from these same cursors
  // each time, so each run has the same change to find.
  const news = wholeList('blocks')
  const [block] = news.full ? news.items : []
  if (!block) throw new Error('The library has no blocks')
  const { cursor } = wholeUnresolvedNews()
  updateBlock(block.id, { content: 'changed {{variable 1}}' })
  const readChanged = () => readTexts('blocks', 'content', `id = '${block.id}'`)
  await report(
    'tell the window which block has changed',
    () => listNews('blocks', news.cursor, 1),
    readChanged,
    'its bare text, decrypted',
  )
  await report(
    'tell it which unresolved variables have changed',
    () => unresolvedNews(cursor, 100),
    readChanged,
    'the bare text of the block, decrypted',
  )
}

/** By the clock: it is the disk that takes the time. */
async function benchSaving() {
  const id = String(getDb().prepare('SELECT id FROM blocks').get()?.id)
  let saves = 0
  // Returns a job for one of the two settings. The setting belongs to the connection, so each run
  // sets its own before it saves.
  const save = (synchronous: 'FULL' | 'NORMAL') => () => {
    getDb().exec(`PRAGMA synchronous = ${synchronous}`)
    // The number makes each text a new one, "changed 1", then "changed 2", so that no save repeats
    // what is stored.
    updateBlock(id, { content: `changed ${++saves}` })
  }
  // Waiting for the disk takes hardly any processor time, so a measure of that would miss it.
  const report = reportBy(() => performance.now())
  await report(
    'save a block, by the clock',
    save('FULL'),
    save('NORMAL'),
    'without waiting for the disk',
  )
  // The last run may have left NORMAL behind, which would hold for what follows on this
  // connection.
  getDb().exec('PRAGMA synchronous = FULL')
}

async function benchResolving(report: Report) {
  const rows = getDb().prepare('SELECT id FROM blocks LIMIT 100').all()
  const blockRefs = rows.map(({ id }) => {
    return { blockId: String(id), includeName: true, includeType: false }
  })
  const labels = { name: 'Big', description: '', tags: [] }
  const { id } = createPrompt({ ...labels, saveMode: 'dynamic', blockRefs })
  // `join` puts commas between the quoted ids by default, as the `IN` list needs them.
  const ids = rows.map((row) => `'${row.id}'`).join()
  await report(
    'resolve a prompt of 100 blocks',
    () => resolvePromptText(id),
    () => readTexts('blocks', 'content', `id IN (${ids})`),
    'the bare texts of its blocks, decrypted',
  )
}

/**
 * Table, column and condition become part of the SQL itself, as names can't be bound as
 * parameters. Rows with null are left out, since `String` would make a word of it that can't be
 * decrypted: of the prompts, those built from blocks may have no static text.
 */
function readTexts(table: 'blocks' | 'prompts', column: string, condition = 'TRUE'): string[] {
  return getDb()
    .prepare(`SELECT ${column} AS text FROM ${table} WHERE ${column} IS NOT NULL AND ${condition}`)
    .all()
    .map(({ text }) => decryptString(String(text)))
}
