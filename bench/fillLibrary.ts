/*
 * Fills a data folder through the library's own create functions, so that its texts are stored as
 * the app stores them. Variables and folders come first, then the blocks that mention them, then
 * the prompts that refer to the blocks by id. For 10,000 items that makes 200 variables, 100
 * folders, 8,000 blocks and 2,000 prompts. Database and key are let go at the end, so a caller has
 * to set up both again, with the same state folder.
 */
import { join } from 'node:path'
import { setDataFolder } from '../src/main/dataFolder.ts'
import { createBlock } from '../src/main/library/blocks/blocks.ts'
import { createFolder } from '../src/main/library/folders.ts'
import { createPrompt } from '../src/main/library/prompts/prompts.ts'
import { createVariable } from '../src/main/library/variables/variables.ts'
import { closeDb, getDb } from '../src/main/storage/database.ts'
import { forgetContentKey, initContentKey } from '../src/main/storage/encryption.ts'
import { withTransaction } from '../src/main/storage/transactions.ts'
import { openKeystore } from '../src/platform/keystore.ts'
import { Random } from '../tests/support/random.ts'

/**
 * Puts a library of so many items into an empty data folder: eight in ten are blocks of 200 to 5,000
 * letters, the others prompts, most of them built from blocks.
 */
export function fillLibrary(dataFolder: string, items: number) {
  setDataFolder(dataFolder)
  // The same key file that `startBackEnd` will look for.
  const env = { ...process.env, XDG_STATE_HOME: join(dataFolder, 'state') }
  initContentKey(openKeystore(env))
  try {
    withTransaction(getDb(), () => fill(new Random(items), items))
  } finally {
    closeDb()
    forgetContentKey()
  }
}

function fill(random: Random, items: number) {
  const variables = Array.from({ length: items / 50 }, (_, index) => `variable ${index}`)
  for (const name of variables) createVariable({ name, value: words(random, 5) })
  // Below 100 items there would be no folder, and `labels` needs one to pick.
  const folders = Array.from({ length: items / 100 }, (_, index) =>
    createFolder({ name: `Folder ${index}`, parentId: null }),
  )
  // The index at the end keeps the names of blocks apart. It starts again for prompts.
  const labels = (index: number) => ({
    name: `${words(random, 3)} ${index}`,
    tags: random.chance(0.5) ? [words(random, 1)] : [],
    folderId: random.pick(folders).id,
  })
  const blocks = Array.from({ length: items * 0.8 }, (_, index) => {
    // The names are written in braces, as a text refers to a variable. Both picks may hit the same
    // one.
    const names =
      index % 3 === 0 ? `{{${random.pick(variables)}}} {{${random.pick(variables)}}}` : ''
    const content = `${text(random)} ${names}`
    return createBlock({ type: index % 3 === 0 ? 'Role' : 'Task', content, ...labels(index) })
  })
  for (let index = 0; index < items * 0.2; index += 1) {
    const prompt = { ...labels(index), description: words(random, 8) }
    // Of 2,000 prompts, 400 have a text of their own and 1,600 are built from blocks.
    if (index % 5 === 0) createPrompt({ ...prompt, saveMode: 'static', staticText: text(random) })
    else createPrompt({ ...prompt, saveMode: 'dynamic', blockRefs: someRefs(random, blocks) })
  }
}

function someRefs(random: Random, blocks: readonly { id: string }[]) {
  // With `next()` from 0 up to but not including 1, this gives 3 to 10 blocks; 0.5 gives 7. A
  // block may come twice.
  return Array.from({ length: 3 + Math.floor(random.next() * 8) }, () => {
    return { blockId: random.pick(blocks).id, includeName: true, includeType: false }
  })
}

const WORDS = 'answer customer research assistant support agent example reply refund policy'.split(
  ' ',
)

function words(random: Random, count: number): string {
  return Array.from({ length: count }, () => random.pick(WORDS)).join(' ')
}

function text(random: Random): string {
  const length = 200 + random.next() * 4800
  // A word and its space take 7.7 letters on average. A length of 2,600 asks for 325 words, about
  // 2,500 letters; the cut matters when long words came up.
  return words(random, length / 8).slice(0, length)
}
