import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { readdirSync } from 'node:fs'
import { test } from 'node:test'
import { getDb } from '../storage/database.ts'
import { attachmentsDir } from '../storage/files.ts'
import { applyLibraryRecord, createLibrary, getLibrary } from '../storage/libraries.ts'
import { writeWhole } from '../storage/longTransaction.ts'
import { openTestLibrary } from '../storage/testLibrary.ts'
import { insertBlock } from './blocks/blockRows.ts'
import { createBlock, deleteBlock, updateBlock } from './blocks/blocks.ts'
import { createExpectedOutput } from './expectedOutputs.ts'
import { createFolder } from './folders.ts'
import { createNote } from './notes.ts'
import { createPrompt, getPrompts, updatePrompt } from './prompts/prompts.ts'
import { getPromptVersions, restorePromptVersion } from './prompts/promptVersions.ts'
import { resolvePromptText } from './prompts/resolve.ts'
import { purgeDeletedItems } from './recentlyDeleted.ts'
import { removeLibraryFromThisPc } from './removeLibrary.ts'
import { createVariable } from './variables/variables.ts'

/** The others hold what a team's library may have, too. */
const PERSONAL_TABLES = ['ai_runs', 'deleted_libraries', 'chat_conversations', 'web_history']

test('a reader takes a team library off this computer, without a trace or a word to others', async (t) => {
  const folder = openTestLibrary(t)
  const library = createLibrary({ name: 'Team' })
  const db = getDb()
  const before = everyRow()

  const folderId = createFolder({ name: 'Work', parentId: null }, library.id).id
  // More than go in one step, so that a folder goes before some of those in it.
  for (let number = 0; number < 101; number += 1) {
    createFolder({ name: 'Drafts', parentId: folderId }, library.id)
  }
  const input = { type: 'Intro', name: 'Hello', content: 'Hi', folderId }
  const { id } = createBlock(input, library.id)
  deleteBlock(createBlock(input, library.id).id, library.id)
  const attachment = { filename: 'a', mimeType: 'text/plain', dataBase64: 'aGk=' }
  const output = { content: '', aiTool: 'chat', aiModel: 'm', attachment }
  createExpectedOutput('block', id, output, library.id)
  createNote('block', id, { content: 'Mine' }, library.id)
  const prompt = { name: 'Greeting', description: '', tags: [], folderId }
  const files = [{ path: 'a.md', text: 'More' }]
  createPrompt({ ...prompt, kind: 'skill', saveMode: 'static', files }, library.id)
  createVariable({ name: 'Team', value: 'Ours' }, library.id)
  db.prepare("INSERT INTO item_ratings VALUES (?, 'block', ?, 'dan', 5, '')").run(library.id, id)
  db.prepare("INSERT INTO ai_app_changes VALUES (?, 'now', 1)").run(library.id)
  const blockRefs = [{ blockId: id, includeName: false, includeType: false }]
  const personal = createPrompt({ ...prompt, folderId: null, saveMode: 'dynamic', blockRefs })
  db.prepare('UPDATE libraries SET location = ? WHERE id = ?').run(folder, library.id)
  applyLibraryRecord(library.id, { ...library, role: 'reader' })

  assert.deepEqual(tablesWithout(library.id), PERSONAL_TABLES, 'the test needs a row in each')

  // As a large one goes, while others have their turn.
  await removeLibraryFromThisPc(library.id, async (leave) => {
    await writeWhole(true, leave)
    return true
  })
  assert.equal(getLibrary(library.id), null)
  const [own, ...others] = getPrompts()
  assert.deepEqual([own?.id, others], [personal.id, []])
  assert.equal(resolvePromptText(personal.id)?.text, 'Hi')
  assert.deepEqual(readdirSync(attachmentsDir()), [])
  // Its own block in place of the team's is a change of one's own, which goes to one's other computers.
  const added = { prompts: 1, prompt_versions: 2, blocks: 1, block_versions: 1, libraries: -1 }
  for (const [table, count] of Object.entries(everyRow())) {
    assert.equal(count, (before[table] ?? 0) + (added[table as keyof typeof added] ?? 0), table)
  }
  await assert.rejects(() => removeLibraryFromThisPc(library.id), { status: 404 })
})

test('older versions of one’s own prompts keep the texts of a library that left', async (t) => {
  openTestLibrary(t)
  t.mock.timers.enable({ apis: ['Date'], now: Date.parse('2026-03-01') })
  const library = createLibrary({ name: 'Team' })
  const [first, second] = ['Hello', 'Bye'].map(
    (content) => createBlock({ type: 'Task', name: content, content }, library.id).id,
  )
  const refs = (...ids: string[]) =>
    ids.map((blockId) => ({ blockId, includeName: false, includeType: false }))
  const saveMode = 'dynamic'
  const { id } = createPrompt({
    ...{ name: 'Letter', description: '', tags: [], saveMode },
    blockRefs: refs(first!, second!),
  })
  t.mock.timers.tick(1000)
  updatePrompt(id, { blockRefs: refs(second!) })
  // What it says since then isn't what the older version said.
  updateBlock(first!, { content: 'Hello, all' }, library.id)
  const [, both] = getPromptVersions(id)
  await removeLibraryFromThisPc(library.id)

  restorePromptVersion(id, both!.id)
  assert.equal(resolvePromptText(id)?.text, 'Hello\nBye')
  updatePrompt(id, { saveMode: 'static', staticText: '' })
  restorePromptVersion(id, both!.id)
  assert.equal(resolvePromptText(id)?.text, 'Hello\nBye')
})

/** What became of the text that the prompt has kept, when the same library leaves once more. */
const SINCE: Record<string, (keptId: string) => unknown> = {
  nothing: () => {},
  'it was rewritten there': (id) => updateBlock(id, { content: 'Mine' }),
  'it was saved to the library and rewritten': (id) => {
    getDb().prepare('UPDATE blocks SET scoped_to_prompt_id = NULL WHERE id = ?').run(id)
    updateBlock(id, { content: 'Mine' })
  },
  'it was saved to the library and deleted': (id) => {
    getDb().prepare('UPDATE blocks SET scoped_to_prompt_id = NULL WHERE id = ?').run(id)
    deleteBlock(id)
  },
  'it was deleted forever': async (id) => {
    getDb().prepare('UPDATE blocks SET scoped_to_prompt_id = NULL WHERE id = ?').run(id)
    deleteBlock(id)
    await purgeDeletedItems([{ entityType: 'block', id }])
  },
}

for (const [since, change] of Object.entries(SINCE)) {
  test(`a prompt keeps the words that it has when a library leaves again, also if ${since}`, async (t) => {
    openTestLibrary(t)
    const words = { type: 'Task', name: 'Refunds', tags: [] }
    const { id } = createPrompt({ name: 'P', description: '', tags: [], saveMode: 'dynamic' })
    const blockId = randomUUID()
    const keptIds = new Set<string>()
    // The last word is one that it has had before.
    for (const content of ['FIRST', 'SECOND', 'SECOND', 'THIRD', 'FIRST']) {
      const team = createLibrary({ name: 'Team' })
      const made = createBlock({ ...words, content }, team.id)
      insertBlock(getDb(), { ...made, id: blockId, scopedToPromptId: null })
      const refs = [{ blockId, includeName: false, includeType: false }]
      updatePrompt(id, { blockRefs: refs })
      await removeLibraryFromThisPc(team.id)
      assert.equal(resolvePromptText(id)?.text, content)
      const [newest, before] = getPromptVersions(id)
      assert.equal(newest?.embeddedBlocks?.[0]?.content, content)
      assert.equal(before?.embeddedBlocks?.[0]?.content, content)
      restorePromptVersion(id, before!.id)
      assert.equal(resolvePromptText(id)?.text, content)
      const [kept] = getPrompts()[0]!.blockRefs!
      keptIds.add(kept!.blockId)
      await change(kept!.blockId)
    }
    // What still says the same is used again.
    assert.equal(keptIds.size, since === 'nothing' ? 3 : 5)
  })
}

test('the personal library stays', async (t) => {
  openTestLibrary(t)
  await assert.rejects(() => removeLibraryFromThisPc('local'), {
    status: 409,
    code: 'PERSONAL_LIBRARY',
  })
  assert.notEqual(getLibrary('local'), null)
})

/** Those of libraries that have no row of this one, apart from the state of sync. */
function tablesWithout(libraryId: string): string[] {
  const tables = getDb()
    .prepare(`
      SELECT t.name, c.name AS library FROM sqlite_schema AS t JOIN pragma_table_info(t.name) AS c
      WHERE t.type = 'table' AND t.name NOT LIKE 'sync_%'
        AND c.name IN ('workspace_id', 'library_id')`)
    .all()
  const rowsOf = ({ name, library }: (typeof tables)[number]) =>
    getDb().prepare(`SELECT 1 FROM ${name} WHERE ${library} = ?`).all(libraryId)
  return tables.filter((table) => rowsOf(table).length === 0).map(({ name }) => String(name))
}

/** How many rows each table has, apart from the feed that records changes. */
function everyRow(): Record<string, number> {
  const db = getDb()
  const tables = db
    .prepare("SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'list_change%'")
    .all()
    .map((row) => String(row.name))
  return Object.fromEntries(
    tables.map((name) => [name, Number(db.prepare(`SELECT count(*) AS n FROM ${name}`).get()?.n)]),
  )
}
