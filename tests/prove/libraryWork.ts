/**
 * A library at work: numbered steps, each one call of the library as a request makes it. The same
 * steps in the same order always give the same library, but for its ids and times.
 */

import { createBlock, updateBlock } from '../../src/main/library/blocks/blocks.ts'
import { deleteFolder } from '../../src/main/library/deleteFolder.ts'
import { createExpectedOutput } from '../../src/main/library/expectedOutputs.ts'
import { createFolder } from '../../src/main/library/folders.ts'
import { moveBlock, movePrompt } from '../../src/main/library/moves.ts'
import { createNote } from '../../src/main/library/notes.ts'
import {
  copyPrompt,
  createPrompt,
  deletePrompt,
  updatePrompt,
} from '../../src/main/library/prompts/prompts.ts'
import {
  getPromptVersions,
  restorePromptVersion,
} from '../../src/main/library/prompts/promptVersions.ts'
import { createPromptFromCode } from '../../src/main/library/prompts/saveFromCode.ts'
import { purgeDeletedItems, restoreDeletedItem } from '../../src/main/library/recentlyDeleted.ts'
import { getDb } from '../../src/main/storage/database.ts'
import { createLibrary } from '../../src/main/storage/libraries.ts'

/** Steps count from 1. */
export function doStep(number: number) {
  // Step 1 makes the Team library that later steps move things into, so it has to come first. From
  // step 2 on the steps run through ROUND again and again. With its 18 entries, step 19 is the
  // last of round 0, and step 20 makes the folder Work 1: 18 % 18 is 0 and 18 / 18 is 1.
  if (number === 1) createLibrary({ name: 'Team' })
  else ROUND[(number - 2) % ROUND.length]!(String(Math.floor((number - 2) / ROUND.length)))
}

/**
 * Past step 1 the name is the source text of the arrow function. It shows which call was made, but
 * holds a literal `n` and not the number of the round.
 */
export function stepName(number: number): string {
  return number === 1 ? 'createLibrary' : String(ROUND[(number - 2) % ROUND.length])
}

const labels = { description: '', tags: ['work'] }
const attachment = { filename: 'a.txt', mimeType: 'text/plain', dataBase64: btoa('attached') }

/** One piece of work, `n`, from its folder to what is left of it. */
const ROUND: ((n: string) => unknown)[] = [
  (n) => createFolder({ name: `Work ${n}`, parentId: null }),
  (n) => createFolder({ name: `Drafts ${n}`, parentId: idOf('folders', `Work ${n}`) }),
  (n) => {
    const folderId = idOf('folders', `Drafts ${n}`)
    createBlock({ type: 'Role', name: `Role ${n}`, content: `You are ${n}.`, folderId })
  },
  (n) => {
    const task = { type: 'Task', name: `Task ${n}`, content: `Write ${n}.` }
    // The first entry points by its id to the block that the step before made. The second has no
    // id, and the later updateBlock looks for a block called Task n, so this step has to leave one
    // under that name.
    const blocks = [{ id: idOf('blocks', `Role ${n}`) }, task]
    const code = JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks })
    const folderId = idOf('folders', `Drafts ${n}`)
    createPromptFromCode({ ...labels, name: `Letter ${n}`, saveMode: 'dynamic', code, folderId })
  },
  (n) => createNote('block', idOf('blocks', `Role ${n}`), { content: `Note ${n}` }),
  (n) => {
    const output = { content: `Output ${n}`, aiTool: 'chat', aiModel: 'm', attachment }
    createExpectedOutput('prompt', idOf('prompts', `Letter ${n}`), output)
  },
  (n) => updateBlock(idOf('blocks', `Task ${n}`), { content: `Write ${n} well.` }),
  (n) => {
    const files = [{ path: 'a.md', text: `File ${n}` }]
    const folderId = idOf('folders', `Work ${n}`)
    const skill = { ...labels, name: `Skill ${n}`, kind: 'skill', saveMode: 'static' } as const
    createPrompt({ ...skill, staticText: `Sort ${n}.`, files, folderId })
  },
  (n) => {
    // One path that the skill already has, with another text, and one that is new to it.
    const files = [
      { path: 'a.md', text: `File ${n}, changed` },
      { path: 'b.md', text: 'New' },
    ]
    updatePrompt(idOf('prompts', `Skill ${n}`), { staticText: `Sort ${n} well.`, files })
  },
  (n) => {
    const folderId = idOf('folders', `Drafts ${n}`)
    // The copy gets a name of its own, since idOf finds things by name alone. It is made before
    // the letter moves to Team and lies in Drafts, so it goes with the folder and can be restored
    // afterwards.
    copyPrompt(idOf('prompts', `Letter ${n}`), { folderId, name: `Copy ${n}` })
  },
  (n) =>
    movePrompt(idOf('prompts', `Letter ${n}`), idOf('libraries', 'Team'), null, {
      includeBlocks: true,
    }),
  (n) => {
    // The letter has moved to Team by now, so both version calls are given that library.
    const [id, team] = [idOf('prompts', `Letter ${n}`), idOf('libraries', 'Team')]
    restorePromptVersion(id, getPromptVersions(id, team).at(-1)!.id, team)
  },
  (n) => deleteFolder(idOf('folders', `Work ${n}`), { recursive: true }),
  (n) => restoreDeletedItem('prompt', idOf('prompts', `Copy ${n}`)),
  (n) => deletePrompt(idOf('prompts', `Letter ${n}`), idOf('libraries', 'Team')),
  (n) => deletePrompt(idOf('prompts', `Copy ${n}`)),
  (n) => {
    // Deleted prompts are still found by name here: their rows stay in the table until they are
    // purged.
    const ids = [`Letter ${n}`, `Skill ${n}`, `Copy ${n}`].map((name) => idOf('prompts', name))
    purgeDeletedItems(ids.map((id) => ({ entityType: 'prompt', id })))
  },
  (n) => moveBlock(idOf('blocks', `Role ${n}`), 'local'),
]

/** A program that goes on after a kill knows nothing but names. */
function idOf(table: 'folders' | 'blocks' | 'prompts' | 'libraries', name: string): string {
  // Only values can be bound, so the table name is put into the text, and its type limits it to
  // four. Where several rows share a name, the lowest rowid wins, which makes the answer definite.
  const row = getDb().prepare(`SELECT id FROM ${table} WHERE name = ? ORDER BY rowid`).get(name)
  if (!row) throw new Error(`The library has no ${name}.`)
  return String(row.id)
}
