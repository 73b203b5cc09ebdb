/*
 * Makes random changes in two libraries and, after some of them, lets a set of followers catch up
 * and compare what they hold with a whole read. Each follower is a closure with its own held state
 * and cursor: it hands in the cursor of its last read and applies the answer to what it had.
 * Changes, names and targets are drawn from one seeded Random, and a failure names its seed and
 * step.
 */
import assert from 'node:assert/strict'
import {
  createBlock,
  deleteBlock,
  setBlockArchived,
  updateBlock,
} from '../../src/main/library/blocks/blocks.ts'
import { deleteFolder } from '../../src/main/library/deleteFolder.ts'
import { createFolder, updateFolder } from '../../src/main/library/folders.ts'
import {
  allVersionCounts,
  listNews,
  versionCountNews,
  type WindowList,
  wholeList,
} from '../../src/main/library/lists/listNews.ts'
import { blocksSince, promptsSince } from '../../src/main/library/lists/listReads.ts'
import { moveBlock, movePrompt } from '../../src/main/library/moves.ts'
import {
  createPrompt,
  deletePrompt,
  setPromptArchived,
  updatePrompt,
} from '../../src/main/library/prompts/prompts.ts'
import {
  getRecentlyDeleted,
  purgeDeletedItems,
  restoreDeletedItem,
} from '../../src/main/library/recentlyDeleted.ts'
import {
  getUnresolvedVariables,
  unresolvedNews,
  wholeUnresolvedNews,
} from '../../src/main/library/variables/variableReports.ts'
import {
  createVariable,
  deleteVariable,
  updateVariable,
} from '../../src/main/library/variables/variables.ts'
import { getDb } from '../../src/main/storage/database.ts'
import { createLibrary, visibleScope } from '../../src/main/storage/libraries.ts'
import { openTestLibrary } from '../../src/main/storage/testLibrary.ts'
import { AppError } from '../../src/shared/errors.ts'
import type { ListDelta, ListNews } from '../../src/shared/items.ts'
import {
  applyListNews,
  applyUnresolvedNews,
  applyVersionCountsDelta,
  EMPTY_UNRESOLVED,
  EMPTY_VERSION_COUNTS,
} from '../../src/ui/foundation/api/listSync.ts'
import { Random } from '../support/random.ts'

const LISTS: WindowList[] = [
  'blocks',
  'archived-blocks',
  'prompts',
  'archived-prompts',
  'folders',
  'variables',
]

/**
 * Handed to the news reads as their last argument. With it, followList demands that no read after
 * its first one comes back full.
 */
const ANY = Number.POSITIVE_INFINITY

/** What the window puts together from news is what the whole lists hold, after any changes. */
export function proveLists(steps: number, seed = 1) {
  // Takes the place of a test context: what openTestLibrary registers through `after` is kept here
  // and run in the finally, so a failed proof cleans up too.
  const ends: (() => void)[] = []
  openTestLibrary({ after: (end) => ends.push(end) })
  const random = new Random(seed)
  const libraries = ['local', createLibrary({ name: 'Team' }).id]
  const followers = [
    ...LISTS.map(followList),
    followCounts(),
    followUnresolved(),
    followDeltas((since) => blocksSince(visibleScope(), false, since)),
    followDeltas((since) => promptsSince(visibleScope(), true, since)),
  ]
  try {
    for (let step = 0; step < steps; step += 1) {
      // The same change may hit either library, and its target may be missing or in a state that
      // does not allow it. Such a refusal is passed over, and the followers may still read after
      // it.
      const change = random.pick(CHANGES)
      try {
        change(random, random.pick(libraries))
      } catch (error) {
        if (!(error instanceof AppError)) throw error // A refusal changes nothing.
      }
      // The followers read after about 40 in 100 steps, so one read often has to cover several
      // changes at once. Of 300 steps, about 120 are followed by a read.
      if (random.chance(0.6)) continue
      for (const follow of followers) follow(`seed ${seed}, step ${step}: ${change}`)
    }
  } finally {
    for (const end of ends) end()
  }
}

/**
 * Holds one list the way the window does. The returned function must be called again and again on
 * the same closure, since each call builds on the cursor and items of the one before.
 */
function followList(name: WindowList) {
  let held: { id: string }[] = []
  let cursor = ''
  return (when: string) => {
    const whole = wholeList(name)
    // Null means that no news can be given for this cursor, and the whole list takes its place. It
    // is then full, which the next line allows only for the first read, when the cursor is still
    // empty.
    const news = (listNews(name, cursor, ANY) ?? whole) as ListNews<{ id: string }>
    assert.equal(news.full, cursor === '', `${name} are read whole once; ${when}`)
    cursor = news.cursor
    held = applyListNews(held, news)
    // The check of `full` narrows the type to the form that has items. Were the whole read not
    // full, the held list would be compared with false and fail.
    assert.deepEqual(held, whole.full && whole.items, `${name}, ${when}`)
  }
}

function followCounts() {
  let held = EMPTY_VERSION_COUNTS
  let cursor = ''
  return (when: string) => {
    const news = versionCountNews(cursor, ANY) ?? allVersionCounts()
    cursor = news.cursor
    held = applyVersionCountsDelta(held, news)
    // The held counts are made into plain objects, because the whole read gives them in that form
    // and a strict comparison tells a Map from an object.
    const counts = {
      blocks: Object.fromEntries(held.blocks),
      prompts: Object.fromEntries(held.prompts),
    }
    assert.deepEqual(counts, allVersionCounts().counts, `version counts, ${when}`)
  }
}

function followUnresolved() {
  let held = EMPTY_UNRESOLVED
  let cursor = ''
  return (when: string) => {
    const news = unresolvedNews(cursor, ANY) ?? wholeUnresolvedNews()
    cursor = news.cursor
    held = applyUnresolvedNews(held, news)
    const { blocks, prompts } = getUnresolvedVariables()
    // Strict deepEqual also compares prototypes. Spreading both sides leaves plain objects, so
    // only the entries count.
    assert.deepEqual({ ...held.blocks }, { ...blocks }, `unresolved in blocks, ${when}`)
    assert.deepEqual({ ...held.prompts }, { ...prompts }, `unresolved in prompts, ${when}`)
  }
}

/** As any other reader keeps a list: by the ids that each answer brings. */
function followDeltas(read: (since: string) => ListDelta<{ id: string }>) {
  let held: { id: string }[] = []
  let cursor = ''
  return (when: string) => {
    const delta = read(cursor)
    cursor = delta.cursor
    // Later entries win in a Map, so an item of the delta replaces the held one with the same id.
    const known = new Map([...held, ...delta.items].map((item) => [item.id, item]))
    // The ids settle both order and membership. With a and b held, and a delta that brings a new b
    // and c with the ids c, b, the result is c and the new b, and a is gone. Without ids the held
    // list stays as it is, so changed items have to come with ids or the comparison below fails.
    held = delta.full ? delta.items : (delta.ids?.map((id) => known.get(id)!) ?? held)
    assert.deepEqual(held, read('').items, when)
  }
}

/**
 * So few names make variables clash and references find their variable often. Each of them,
 * `unknown` too, can become the name of a variable.
 */
const NAMES = ['a', 'b', 'É', 'unknown']

type Change = (random: Random, libraryId: string) => unknown

/**
 * Drawn evenly, one a step. A target comes from `any`, so it may be deleted or archived already,
 * or an empty id; the library has to refuse what it cannot do with an AppError, as any other error
 * ends the proof.
 */
const CHANGES: Change[] = [
  (random, library) => createBlock(block(random), library),
  (random, library) => createPrompt(prompt(random, library), library),
  (random, library) => createPrompt({ ...labels, ...text(random) }, library),
  (_, library) => createFolder({ name: 'f', parentId: null }, library),
  (random, library) => createVariable({ name: random.pick(NAMES), value: words(random) }, library),

  (random, library) => updateBlock(any(random, 'blocks', library), block(random), library),
  (random, library) =>
    updateBlock(any(random, 'blocks', library), { favorite: random.chance(0.5) }, library),
  (random, library) =>
    updateBlock(any(random, 'blocks', library), { rating: random.pick([1, 5, null]) }, library),
  (random, library) =>
    updatePrompt(any(random, 'prompts', library), prompt(random, library), library),
  (random, library) => updatePrompt(any(random, 'prompts', library), text(random), library),
  (random, library) => updateFolder(any(random, 'folders', library), { name: 'g' }, library),
  (random, library) =>
    updateVariable(any(random, 'variables', library), { name: random.pick(NAMES) }, library),
  (random, library) =>
    updateVariable(any(random, 'variables', library), { value: words(random) }, library),

  (random, library) =>
    setBlockArchived(any(random, 'blocks', library), random.chance(0.5), library),
  (random, library) =>
    setPromptArchived(any(random, 'prompts', library), random.chance(0.5), library),
  (random, library) => deleteBlock(any(random, 'blocks', library), library),
  (random, library) => deletePrompt(any(random, 'prompts', library), library),
  (random, library) => deleteFolder(any(random, 'folders', library), { recursive: true }, library),
  (random, library) => deleteVariable(any(random, 'variables', library), library),
  (random, library) => moveBlock(any(random, 'blocks', 'local'), library),
  (random, library) =>
    movePrompt(any(random, 'prompts', 'local'), library, null, { includeBlocks: true }),
  (random, library) => moveBlock(any(random, 'blocks', library), 'local'),
  (random, library) => {
    // Restores the first item, then reads the list anew, so that the restored one is not purged by
    // an outdated entry. The first three are spared: of five items, the last two are purged.
    const [item] = getRecentlyDeleted([library])
    if (item) restoreDeletedItem(item.entityType, item.id)
    const items = getRecentlyDeleted([library]).slice(3)
    if (random.chance(0.3) && items.length > 0) purgeDeletedItems(items)
  },
  // Items of one instant stand in the order of their making.
  (_, library) => {
    // An aggregate gives a row even for an empty table, with null in it; the update below then
    // finds no block to change.
    const [{ at } = { at: '' }] = getDb().prepare('SELECT max(created_at) AS at FROM blocks').all()
    // Written straight to the table, past the library's own functions, and the followers still
    // have to end with the right order.
    getDb().prepare('UPDATE blocks SET created_at = ? WHERE workspace_id = ?').run(at, library)
  },
]

const labels = { name: 'p', description: '', tags: [] }

function block(random: Random) {
  return { type: 'Task', name: random.pick(NAMES), content: words(random) }
}

/**
 * A static prompt, while `prompt` below gives a dynamic one. As updates draw from both, a prompt
 * can change its mode back and forth.
 */
function text(random: Random) {
  return { saveMode: 'static', staticText: words(random) } as const
}

function prompt(random: Random, library: string) {
  // One block of the prompt's own library and one of the local one. When the library is local,
  // both draws may give the same block twice. Empty ids are dropped below, so a prompt may also
  // have no blocks at all.
  const blockIds = [any(random, 'blocks', library), any(random, 'blocks', 'local')]
  const blockRefs = blockIds
    .filter((id) => id !== '')
    .map((blockId) => ({ blockId, includeName: false, includeType: false }))
  return { ...labels, saveMode: 'dynamic', blockRefs } as const
}

function words(random: Random): string {
  // Gives, for example, `{{É}} and {{é}}`: the second name is in lower case, so a reference can
  // differ from the variable É by case alone.
  return `{{${random.pick(NAMES)}}} and {{${random.pick(NAMES).toLowerCase()}}}`
}

/** The id of one in any state; empty when there is none. */
function any(
  random: Random,
  table: 'blocks' | 'prompts' | 'folders' | 'variables',
  library: string,
) {
  // Nothing here asks for the state of a row, so changes also reach items that are archived or
  // recently deleted.
  const rows = getDb().prepare(`SELECT id FROM ${table} WHERE workspace_id = ?`).all(library)
  return rows.length === 0 ? '' : String(random.pick(rows).id)
}
