/*
 * Checks that a reader who keeps its lists by cursor ends up with the same lists as one who reads
 * them whole. Small readers apply each answer to what they hold, compare the result with a whole
 * read and report how much was sent. One long test changes the library step by step and expects an
 * exact report after each step. The others cover cursors that don't fit, reads that can give no
 * cursor, and uses hidden from an AI app.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ListDelta, VersionCounts, VersionCountsDelta } from '../../../shared/items.ts'
import { getDb } from '../../storage/database.ts'
import { createLibrary, updateLibrary, visibleScope } from '../../storage/libraries.ts'
import { runAsClient } from '../../storage/requestContext.ts'
import { openTestLibrary } from '../../storage/testLibrary.ts'
import { withTransaction } from '../../storage/transactions.ts'
import { createBlock, deleteBlock, setBlockArchived, updateBlock } from '../blocks/blocks.ts'
import { deleteFolder } from '../deleteFolder.ts'
import { createFolder, getFolders, updateFolder } from '../folders.ts'
import { moveBlock } from '../moves.ts'
import { createPrompt, deletePrompt, setPromptArchived, updatePrompt } from '../prompts/prompts.ts'
import { getVersionCounts } from '../prompts/promptVersions.ts'
import { purgeDeletedItems } from '../recentlyDeleted.ts'
import { getVariablesWithUsedBy } from '../variables/variableReports.ts'
import { createVariable } from '../variables/variables.ts'
import {
  blocksSince,
  foldersSince,
  listBlocks,
  listPrompts,
  promptsSince,
  variablesSince,
  versionCountsSince,
} from './listReads.ts'

type Item = { id: string }
type Reading = { name: string; sent: string }

/** Keeps a list as the interface does, and tells what each read sent. */
function follow(name: string, read: (since: string) => ListDelta<Item>, whole: () => Item[]) {
  // Cursor and items live on between calls, so each call asks only for what came after the one
  // before.
  let cursor = ''
  let items: Item[] = []
  return (): Reading => {
    const delta = read(cursor)
    cursor = delta.cursor
    // Sent items come later in the map and so replace kept ones of the same id. An id found in
    // neither gives undefined, which fails the comparison below.
    const known = new Map([...items, ...delta.items].map((item) => [item.id, item]))
    if (delta.full) items = delta.items
    else if (delta.ids) items = delta.ids.map((id) => known.get(id)!)
    assert.deepEqual(items, whole(), name)
    // A count of 0 still brings the ids, as when an item has left the list; a dash means that
    // neither items nor ids came.
    return { name, sent: delta.full ? 'all' : delta.ids ? String(delta.items.length) : '-' }
  }
}

/**
 * Keeps the counts as a reader would: full counts replace the old ones, changed ones overwrite
 * single ids, and removed ids are deleted. An answer with none of these leaves everything as it
 * was.
 */
function followCounts(read: (since: string) => VersionCountsDelta, whole: () => VersionCounts) {
  let cursor = ''
  const counts: VersionCounts = { blocks: {}, prompts: {} }
  return (): Reading => {
    const delta = read(cursor)
    cursor = delta.cursor
    for (const kind of ['blocks', 'prompts'] as const) {
      if (delta.counts) counts[kind] = delta.counts[kind]
      Object.assign(counts[kind], delta.changed?.[kind])
      for (const id of delta.removed?.[kind] ?? []) delete counts[kind][id]
    }
    assert.deepEqual(counts, whole(), 'version counts')
    return { name: 'counts', sent: delta.full ? 'all' : delta.changed ? 'some' : '-' }
  }
}

test('a reader that applies what changed has the lists as they are', async (t) => {
  openTestLibrary(t)
  const scope = ['local']
  const readers = [
    follow(
      'blocks',
      (since) => blocksSince(scope, false, since),
      () => [...listBlocks(scope, false)].flat(),
    ),
    follow(
      'old blocks',
      (since) => blocksSince(scope, true, since),
      () => [...listBlocks(scope, true)].flat(),
    ),
    follow(
      'prompts',
      (since) => promptsSince(scope, false, since),
      () => [...listPrompts(scope, false)].flat(),
    ),
    follow(
      'old prompts',
      (since) => promptsSince(scope, true, since),
      () => [...listPrompts(scope, true)].flat(),
    ),
    follow(
      'folders',
      (since) => foldersSince(scope, since),
      () => getFolders(scope),
    ),
    follow(
      'variables',
      (since) => variablesSince(scope, since),
      () => getVariablesWithUsedBy(scope),
    ),
    followCounts(
      (since) => versionCountsSince(scope, since),
      () => getVersionCounts(scope),
    ),
  ]
  // Every reader reads once per step and moves its cursor on, so a step reports only what happened
  // since the previous one. Readers that got nothing are left out, and the rest stand in the order
  // of `readers`.
  const step = (what: string, expected: string) => {
    const sent = readers.map((read) => read()).filter((reading) => reading.sent !== '-')
    assert.equal(
      sent.map((reading) => `${reading.name} ${reading.sent}`).join(', '),
      expected,
      what,
    )
  }
  const everything =
    'blocks all, old blocks all, prompts all, old prompts all, folders all, variables all, counts all'

  const block = { type: 'Role', name: 'Reader', content: '{{who}}' }
  // Both blocks use the variable, but only the first goes into the prompt, so changes to it can
  // reach the prompt lists too.
  const [first, second] = [createBlock(block), createBlock(block)]
  const blockRefs = [{ blockId: first.id, includeName: false, includeType: false }]
  const prompt = { name: 'Ask', description: '', tags: [] }
  const { id } = createPrompt({ ...prompt, saveMode: 'dynamic', blockRefs })
  const folder = createFolder({ name: 'Work', parentId: null })
  createVariable({ name: 'who', value: '' })
  const team = createLibrary({ name: 'Team' }).id
  step('the first read', everything)
  step('nothing new', '')

  updateFolder(folder.id, { name: 'Home' })
  step('a folder', 'folders 1')
  // Active and archived blocks listen to the same kind of change. The archived list therefore
  // answers as well, with its ids but no item, because the block isn't in it.
  updateBlock(first.id, { tags: ['a'] })
  step('tags of a block', 'blocks 1, old blocks 0, counts some')
  // Prompts show the ratings of their blocks, so the prompt is sent again though nobody edited it.
  updateBlock(first.id, { rating: 4 })
  step(
    'the rating that a prompt shows',
    'blocks 1, old blocks 0, prompts 1, old prompts 0, counts some',
  )
  // The active blocks carry the names of the prompts that use them, so the first block is sent
  // again. Archived blocks come without uses and stay silent.
  updatePrompt(id, { name: 'Asking' })
  step(
    'the name that a block shows',
    'blocks 1, prompts 1, old prompts 0, variables all, counts some',
  )
  // The block leaves one list and enters the other: the active list sends only its remaining ids,
  // the archived one sends the item.
  setBlockArchived(first.id, true)
  step('archived', 'blocks 0, old blocks 1, variables all, counts some')
  // The use of the first block has changed, but that block is archived by now, so the active
  // blocks answer with 0 items.
  setPromptArchived(id, true)
  step('its prompt, too', 'blocks 0, prompts 0, old prompts 1, variables all, counts some')
  deletePrompt(id)
  step('deleted', 'blocks 0, prompts 0, old prompts 0, variables all, counts some')
  deleteBlock(second.id)
  await deleteFolder(folder.id)
  step('a block and a folder', 'blocks 0, old blocks 0, folders 0, variables all, counts some')

  // Purging, moving a block to another library and changing who may see a library each make all
  // the cursors useless, so every list comes whole, even those whose items stayed the same.
  await purgeDeletedItems([{ entityType: 'block', id: second.id }])
  step('gone for good', everything)
  moveBlock(first.id, team)
  step('in another library', everything)
  updateLibrary(team, { settings: { aiAppAccess: 'off' } })
  step('a library that others may not see', everything)
})

test('a cursor that doesn’t fit brings the whole list', (t) => {
  openTestLibrary(t)
  const team = createLibrary({ name: 'Team' }).id
  updateLibrary(team, { settings: { aiAppAccess: 'off' } })
  createFolder({ name: 'Work', parentId: null })
  const read = (since: string, scope = ['local']) => foldersSince(scope, since)
  const { cursor } = read('')
  // The four parts are taken from a real cursor, so that each case below spoils just one thing.
  const [db, generation, newest, key] = cursor.split('.')
  assert.equal(read(cursor).full, false)
  // Stray whitespace, a missing part, a change number that is still to come, one too large for a
  // JavaScript number to hold exactly, another generation and another database must all be turned
  // down.
  for (const since of [
    `${cursor}\n`,
    ` ${cursor}`,
    `${db}.${generation}.${newest}`,
    `${db}.${generation}.${Number(newest) + 1}.${key}`,
    `${db}.${generation}.9007199254740993.${key}`,
    `${db}.${Number(generation) + 1}.${newest}.${key}`,
    `ab.${generation}.${newest}.${key}`,
  ]) {
    // Nothing has changed in between, so the whole list comes with the very cursor of the first
    // read.
    const again = read(since)
    assert.deepEqual([again.full, again.cursor], [true, cursor], JSON.stringify(since))
  }
  // A cursor fits only the list, the libraries and the kind of reader that it was given for: here
  // it is tried on prompts, on more libraries and as an AI app.
  assert.equal(promptsSince(['local'], false, cursor).full, true)
  assert.equal(read(cursor, visibleScope()).full, true)
  assert.equal(runAsClient('mcp', () => read(cursor)).full, true)
})

test('without a record of every change there is no cursor', (t) => {
  openTestLibrary(t)
  const inTransaction = withTransaction(getDb(), () => foldersSince(['local'], ''))
  assert.deepEqual(inTransaction, { cursor: '', full: true, items: [] })
  // One missing trigger is enough: folders could then be added without a record, and a cursor
  // would hide them from its reader.
  getDb().exec('DROP TRIGGER list_changes_folders_insert')
  assert.deepEqual(foldersSince(['local'], ''), { cursor: '', full: true, items: [] })
})

test('an AI app hears of no use in a library that is closed to it', (t) => {
  openTestLibrary(t)
  const team = createLibrary({ name: 'Team' }).id
  const blockId = createBlock({ type: 'Role', name: 'Writer', content: '{{tone}}' }, team).id
  createVariable({ name: 'tone', value: 'kind' }, team)
  const blockRefs = [{ blockId, includeName: false, includeType: false }]
  // The prompt is in the local library while its block is in the team's, so the use crosses from
  // one library to the other.
  createPrompt({ name: 'Mine', description: '', tags: [], saveMode: 'dynamic', blockRefs })
  updateLibrary('local', { settings: { aiAppAccess: 'off' } })
  // Only the team's items are listed, yet their uses are looked up in all libraries that the
  // caller may see. The same call therefore gives different names to the window and to an AI app.
  const uses = () =>
    [...[...listBlocks([team], false)].flat(), ...getVariablesWithUsedBy([team])].map((item) =>
      item.usedBy?.map((use) => use.name),
    )
  assert.deepEqual(uses(), [['Mine'], ['Writer', 'Mine']])
  // The block and the variable stay visible, but the prompt of the closed library is gone from
  // both.
  assert.deepEqual(runAsClient('mcp', uses), [[], ['Writer']])
})
