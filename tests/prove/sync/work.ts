/** Whatever people do with a library: each piece of work is chosen by its chance alone. */

import {
  createBlock,
  deleteBlock,
  setBlockArchived,
  updateBlock,
} from '../../../src/main/library/blocks/blocks.ts'
import { deleteFolder } from '../../../src/main/library/deleteFolder.ts'
import {
  createExpectedOutput,
  deleteExpectedOutput,
} from '../../../src/main/library/expectedOutputs.ts'
import { createFolder, updateFolder } from '../../../src/main/library/folders.ts'
import { moveBlock, movePrompt } from '../../../src/main/library/moves.ts'
import { createNote, deleteNote, updateNote } from '../../../src/main/library/notes.ts'
import {
  createPrompt,
  deletePrompt,
  getPrompt,
  getPrompts,
  setPromptArchived,
  updatePrompt,
} from '../../../src/main/library/prompts/prompts.ts'
import {
  getPromptVersions,
  restorePromptVersion,
} from '../../../src/main/library/prompts/promptVersions.ts'
import { createPromptFromCode } from '../../../src/main/library/prompts/saveFromCode.ts'
import {
  getRecentlyDeleted,
  restoreDeletedItem,
} from '../../../src/main/library/recentlyDeleted.ts'
import {
  createVariable,
  deleteVariable,
  updateVariable,
} from '../../../src/main/library/variables/variables.ts'
import { getConfig, updateConfig } from '../../../src/main/storage/config.ts'
import { getDb } from '../../../src/main/storage/database.ts'
import { updateSettings } from '../../../src/main/storage/settings.ts'
import { AppError } from '../../../src/shared/errors.ts'
import type { PromptInput } from '../../../src/shared/schemas/prompts.ts'
import { Random } from '../../support/random.ts'
import { choose } from './choices.ts'

/**
 * What one piece of work gets to act with. Helpers such as any, folder and files draw from this
 * same random, so an added or moved draw changes what the later ones give.
 */
type Task = {
  random: Random
  library: string
  /** Where things can be moved to. */
  libraries: readonly string[]
  /** Nobody else writes the same. */
  text: string
}

/**
 * The return value matters: tryWork reports a saved text only when it is exactly task.text. Pieces
 * that save it in a block or prompt therefore end in "&& task.text".
 */
type Work = (task: Task) => unknown

/** What was done, and the text that it saved, if any. */
export type Done = { work: string; text: string | null }

export function doWork(libraries: readonly string[], seed: number): Done {
  // One Random serves the whole piece: it picks the library, then the work, and then whatever that
  // work draws. Reordering these lines, or adding to WORK, gives a seed other work. Seed 7 writes
  // "text 7", so distinct seeds keep texts apart.
  const random = new Random(seed)
  const library = random.pick(libraries)
  const work = random.pick(WORK)
  return tryWork(work, { random, library, libraries, text: `text ${seed}` })
}

function tryWork(work: Work, task: Task): Done {
  const { library, text } = task
  try {
    const saved = work(task)
    // A function in a template string becomes its source, so the record shows the very code that
    // ran, after its library. Returned ids, objects and undefined all give a null text.
    return { work: `${library}: ${work}`, text: saved === text ? text : null }
  } catch (error) {
    passRefusal(error)
    return { work: `${library}, refused: ${work}`, text: null }
  }
}

/** It changes nothing. */
export function passRefusal(error: unknown) {
  // Only an AppError counts as a refusal; other errors go on and stop the run. deleteFolder needs
  // this as its own catch handler, because tryWork doesn't await and its try can't see a rejected
  // promise.
  if (!(error instanceof AppError)) throw error
}

/** A few things of every kind, so that there is something to work on. */
export function makeLibrary(library: string) {
  // Three rounds, each with a Random of its own. In an empty library the first folder lands at the
  // top, since folder finds none yet; later ones may lie inside earlier ones. The word "first"
  // keeps these texts apart from those of doWork.
  for (const seed of [1, 2, 3]) {
    const task = { random: new Random(seed), library, libraries: [library], text: `first ${seed}` }
    for (const make of MAKING) tryWork(make, task)
  }
}

const labels = { description: '', tags: ['a', 'b'] }

/**
 * The order counts, as makeLibrary runs it from top to bottom: folders come before what lies in
 * them, blocks before the note on one, and prompts before the set and the expected output that
 * refer to one.
 */
const MAKING: Work[] = [
  (task) => createFolder({ name: task.text, parentId: folder(task) }, task.library),
  (task) => createBlock({ ...block(task), folderId: folder(task) }, task.library) && task.text,
  (task) => createPrompt(staticPrompt(task), task.library) && task.text,
  (task) => createPrompt({ ...staticPrompt(task), format: 'markdown' }, task.library) && task.text,
  (task) => createPrompt(promptSet(task), task.library),
  (task) => createPrompt(skill(task), task.library) && task.text,
  (task) => createPromptFromCode(dynamicPrompt(task), task.library) && task.text,
  (task) => createVariable({ name: task.text, value: task.text }, task.library),
  (task) => createNote('block', any(task, 'blocks'), { content: task.text }, task.library),
  (task) => createExpectedOutput('prompt', any(task, 'prompts'), output(task), task.library),
]

/**
 * An entry that stands here more than once is picked more often: moveBlock has three places, so it
 * comes up three times as often as deleteBlock.
 */
const WORK: Work[] = [
  ...MAKING,
  (task) => createBlock({ ...block(task), rating: 3, favorite: true }, task.library) && task.text,
  (task) => updateBlock(any(task, 'blocks'), { content: task.text }, task.library) && task.text,
  (task) => updateBlock(any(task, 'blocks'), { content: task.text }, task.library) && task.text,
  (task) => updateBlock(any(task, 'blocks'), { name: task.text, tags: ['b', 'a'] }, task.library),
  (task) => updateBlock(any(task, 'blocks'), { folderId: folder(task) }, task.library),
  (task) => setBlockArchived(any(task, 'blocks'), task.random.chance(0.7), task.library),
  (task) => deleteBlock(any(task, 'blocks'), task.library),

  (task) => updatePrompt(any(task, 'prompts'), { name: task.text }, task.library),
  (task) => updateText(task),
  (task) => updateText(task),
  (task) => updatePrompt(any(task, 'prompts'), { folderId: folder(task) }, task.library),
  (task) => updatePrompt(any(task, 'prompts'), { files: files(task) }, task.library),
  (task) => updatePrompt(any(task, 'prompts'), { kind: kindWord(task) }, task.library),
  (task) => rearrange(task),
  (task) => rearrange(task),
  (task) => setPromptArchived(any(task, 'prompts'), task.random.chance(0.7), task.library),
  (task) => deletePrompt(any(task, 'prompts'), task.library),
  (task) => {
    // The id is drawn once and used for both calls. A second draw could name another prompt than
    // the one whose versions were listed.
    const id = any(task, 'prompts')
    const versions = getPromptVersions(id, task.library)
    if (versions.length > 0) {
      restorePromptVersion(id, task.random.pick(versions).id, task.library)
    }
  },
  ({ library, random }) => {
    // The any helper passes over deleted blocks and prompts, so what can be restored has to come
    // from this list instead.
    const items = getRecentlyDeleted([library])
    if (items.length === 0) return
    const { entityType, id } = random.pick(items)
    restoreDeletedItem(entityType, id)
  },

  (task) => updateFolder(any(task, 'folders'), { name: task.text }, task.library),
  (task) => updateFolder(any(task, 'folders'), { parentId: folder(task) }, task.library),
  (task) => updateFolder(any(task, 'folders'), { parentId: folder(task) }, task.library),
  (task) =>
    deleteFolder(any(task, 'folders'), { recursive: task.random.chance(0.3) }, task.library).catch(
      passRefusal,
    ),

  (task) => moveBlock(any(task, 'blocks'), task.random.pick(task.libraries)),
  (task) => moveBlock(any(task, 'blocks'), task.random.pick(task.libraries)),
  (task) => moveBlock(any(task, 'blocks'), task.random.pick(task.libraries)),
  (task) =>
    movePrompt(any(task, 'prompts'), task.random.pick(task.libraries), null, {
      includeBlocks: true,
    }),
  (task) =>
    movePrompt(any(task, 'prompts'), task.random.pick(task.libraries), null, {
      includeBlocks: true,
    }),

  (task) => updateVariable(any(task, 'variables'), { value: task.text }, task.library),
  (task) => deleteVariable(any(task, 'variables'), task.library),
  (task) => updateNote(any(task, 'notes'), { content: task.text }, task.library),
  (task) => deleteNote(any(task, 'notes'), task.library),
  (task) => deleteExpectedOutput(any(task, 'expected_outputs'), task.library),

  (task) => updateBlock(any(task, 'blocks'), { rating: stars(task) }, task.library),
  (task) => updatePrompt(any(task, 'prompts'), { rating: stars(task) }, task.library),
  (task) => updatePrompt(any(task, 'prompts'), { favorite: task.random.chance(0.5) }, task.library),
  ({ random }) => updateSettings({ theme: random.pick(['dark', 'light', 'system']) }),
  ({ random }) => updateSettings({ recentDays: 1 + Math.floor(random.next() * 30) }),
  ({ random, text }) => (random.chance(0.5) ? choose(random, text) : addBlockType(text) && text),
]

function block({ text }: Task) {
  return { type: 'Task', name: 'new', content: text }
}

function staticPrompt({ text }: Task): PromptInput {
  // The saved text ends in a backslash and a star: for seed 7 it is "text 7 \*". Done.text still
  // says "text 7", which is a part of it.
  return { ...labels, name: 'new', saveMode: 'static', staticText: `${text} \\*` }
}

function promptSet(task: Task): PromptInput {
  const id = any(task, 'prompts')
  // An empty id means there is no prompt yet, and must not get into the list as if it were one.
  const promptIds = id === '' ? [] : [id]
  return { ...labels, name: 'set', saveMode: 'dynamic', format: 'set', promptIds }
}

function skill(task: Task): PromptInput {
  const fields = { name: 'sorting', license: task.text }
  // The task's text stands in the static text, in the license and in each file. The later fields
  // add to those of staticPrompt.
  return { ...staticPrompt(task), kind: 'skill', skill: fields, files: files(task) }
}

function addBlockType(name: string) {
  return updateConfig({ blockTypes: [...getConfig().blockTypes, name] })
}

function files({ random, text }: Task) {
  // Each file that is taken has its own content, such as "text 7 a.md". The list can also come out
  // empty.
  return ['a.md', 'A.md', 'b.md']
    .filter((path) => path !== 'A.md' && random.chance(0.6))
    .map((path) => ({ path, text: `${text} ${path}` }))
}

/** A prompt with a block of its own and perhaps one that others use too. */
function dynamicPrompt(task: Task) {
  const id = any(task, 'blocks')
  // The new block is written out in full, while an existing one is named by its id alone. Without
  // any block in the library, only the new one remains.
  const blocks = [block(task), ...(id === '' ? [] : [{ id }])]
  const code = JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks })
  // Without "as const" the mode would widen to string, since no return type is declared here.
  return { ...labels, name: 'new', saveMode: 'dynamic' as const, code }
}

function updateText(task: Task): string | null {
  const id = any(task, 'prompts')
  // Prompts of another mode, or none at all, give null before anything is written. The work then
  // counts as done without a text, not as refused.
  if (getPrompt(id, task.library)?.saveMode !== 'static') return null
  return updatePrompt(id, { staticText: `${task.text} \\*` }, task.library) && task.text
}

/** A built prompt gets another order, and perhaps a block more or less. */
function rearrange(task: Task) {
  const { random, library } = task
  const built = getPrompts(library).filter(({ blockRefs }) => blockRefs && blockRefs.length > 0)
  if (built.length === 0) return
  // Keeping to the first two built prompts makes it likely that several edits meet in the same
  // one.
  const { id, blockRefs } = random.pick(built.slice(0, 2))
  // Both ways make a new array. From A, B comes either B alone or B, A; a single block is dropped
  // or stays as it was.
  const refs = random.chance(0.3) ? blockRefs!.slice(1) : blockRefs!.toReversed()
  const blockId = any(task, 'blocks')
  // A block that is still among the refs isn't added twice. One that was just dropped may return
  // at the end: A, B becomes B, and then B, A.
  const isNew = blockId !== '' && refs.every((ref) => ref.blockId !== blockId)
  const added = isNew ? [{ blockId, includeName: false, includeType: false }] : []
  return updatePrompt(id, { blockRefs: [...refs, ...added] }, library)
}

function output({ text, random }: Task) {
  // btoa throws on characters beyond Latin-1, so task texts have to stay within it.
  const attachment = { filename: 'a.txt', mimeType: 'text/plain', dataBase64: btoa(text) }
  const labels = { content: text, aiTool: 'chat', aiModel: 'm' }
  return random.chance(0.5) ? { ...labels, attachment } : labels
}

function kindWord({ random }: Task) {
  return random.pick(['prompt', 'skill'] as const)
}

function stars({ random }: Task): number | null {
  return random.pick([null, 1, 5])
}

/** Or the top. */
function folder(task: Task): string | null {
  // Without the chance, any isn't called and draws nothing. Its empty string is falsy, so a
  // library without folders also gives null.
  return (task.random.chance(0.8) && any(task, 'folders')) || null
}

/**
 * The name goes straight into the SQL, where a table can't be a bound parameter, so this type
 * limits it to these six.
 */
type Table = 'blocks' | 'prompts' | 'folders' | 'variables' | 'notes' | 'expected_outputs'

/** The id of one that isn't deleted, mostly of the same few; empty when there is none. */
function any({ random, library }: Task, table: Table): string {
  const isKept = table === 'blocks' || table === 'prompts'
  // The id settles the order of rows created at the same time, so equal rows give an equal order
  // and the same draws reach the same item.
  const rows = getDb()
    .prepare(`
      SELECT id FROM ${table} WHERE workspace_id = ? ${isKept ? 'AND deleted_at IS NULL' : ''}
      ORDER BY created_at, id`)
    .all(library)
  // Of five rows, each of the two oldest is picked with a chance of 0.8 / 2 + 0.2 / 5 = 0.44, and
  // each other one with 0.04. That makes edits clash often.
  const choice = random.chance(0.8) ? rows.slice(0, 2) : rows
  return choice.length === 0 ? '' : String(random.pick(choice).id)
}
