/** What writers change of an item: one thing at a time, of what they last read of it. */

import {
  createBlock,
  getBlock,
  getBlocks,
  updateBlock,
} from '../../../src/main/library/blocks/blocks.ts'
import { createFolder, getFolders, updateFolder } from '../../../src/main/library/folders.ts'
import { createNote, getAllNotes, updateNote } from '../../../src/main/library/notes.ts'
import {
  createPrompt,
  getPrompt,
  getPromptFilesWithText,
  updatePrompt,
} from '../../../src/main/library/prompts/prompts.ts'
import {
  createPromptFromCode,
  updatePromptFromCode,
} from '../../../src/main/library/prompts/saveFromCode.ts'
import {
  createVariable,
  getVariables,
  updateVariable,
} from '../../../src/main/library/variables/variables.ts'
import type { Block, Prompt } from '../../../src/shared/items.ts'
import type { Began, Begun } from '../../../src/shared/schemas/began.ts'
import type { PromptFromCodeInput, PromptPatch } from '../../../src/shared/schemas/prompts.ts'
import type { Random } from '../../support/random.ts'

/** `text`: nobody else writes the same. */
type Edit<Item, Patch> = (item: Item, text: string, random: Random) => Patch

/**
 * What `workOn` needs to know of a kind. The functions in `edits` only compute a patch from an
 * item as it was read; nothing is stored until `save` gets that patch together with `began`.
 */
type Kind<Item, Patch> = {
  make: (text: string) => { id: string }
  read: (id: string) => Item | null
  edits: readonly Edit<Item, Patch>[]
  save: (id: string, save: Begun<Patch>) => unknown
}

/** The same for items of any kind, of which a writer remembers no more than a text. */
export type Work = ReturnType<typeof workOn<object, object>>

/**
 * Hides the types of item and patch, so that kinds with different ones fit into one record. The
 * casts check nothing: `edit` has to get an item that `read` of the same kind gave, and `save` a
 * patch that came from the same kind's `edit`.
 */
function workOn<Item extends object, Patch extends object>(kind: Kind<Item, Patch>) {
  const { make, read, edits, save } = kind
  return {
    make,
    read,
    save: (id: string, patch: object, began: Began) => save(id, { ...(patch as Patch), began }),
    edit: (item: object, text: string, random: Random): object =>
      random.pick(edits)(item as Item, text, random),
  }
}

type Tagged = { tags: string[] }
/**
 * With the tags a and b and the text t, these give a, b, t; or b; or b, a. Each makes a new array,
 * so the item stays as it was read. Without tags, the last two give an empty list again.
 */
const TAGGING: Edit<Tagged, Tagged>[] = [
  ({ tags }, text) => ({ tags: [...tags, text] }),
  ({ tags }) => ({ tags: tags.slice(1) }),
  ({ tags }) => ({ tags: tags.toReversed() }),
]
const naming = (_item: object, name: string) => ({ name })
const describing = (_item: object, description: string) => ({ description })

const LABELS = { description: '', tags: ['a', 'b'] }
/**
 * Also stands in where a prompt that was read has no skill, so an edit of the license or the
 * metadata still sends a whole one.
 */
const SKILL = { name: 's', metadata: { a: '1', b: '1' } }

export const WORK: Readonly<Record<string, Work>> = {
  block: workOn({
    make: (name) => createBlock({ type: 'Task', name, content: name, tags: LABELS.tags }),
    read: getBlock,
    edits: [naming, (_block, content) => ({ content }), (_block, type) => ({ type }), ...TAGGING],
    save: updateBlock,
  }),

  skill: workOn<Skill, PromptPatch>({
    make: (name) =>
      createPrompt({
        ...LABELS,
        name,
        description: 'Plans',
        saveMode: 'static',
        staticText: name,
        kind: 'skill',
        skill: SKILL,
        files: ['a.md', 'b.md'].map((path) => ({ path, text: path })),
      }),
    // Files are cut down to path and text, since the edit of files sends this list back as its
    // patch. Where there is no prompt, the result is null instead of a prompt without files.
    read(id) {
      const prompt = getPrompt(id)
      const files = getPromptFilesWithText(id) ?? []
      return prompt && { ...prompt, files: files.map(({ path, text }) => ({ path, text })) }
    },
    edits: [
      naming,
      describing,
      ...TAGGING,
      (_prompt, staticText) => ({ staticText }),
      ({ skill = SKILL }, license) => ({ skill: { ...skill, license } }),
      ({ skill = SKILL }, text, random) => ({
        skill: { ...skill, metadata: { ...skill.metadata, [random.pick(['a', 'b', 'c'])]: text } },
      }),
      ({ files }, text, random) => {
        // A path that is already there is replaced and moves to the end: a.md, b.md becomes b.md,
        // a.md. The third choice adds a file, as nobody else writes the same text.
        const path = random.pick(['a.md', 'b.md', `${text}.md`])
        return { files: [...files.filter((file) => file.path !== path), { path, text }] }
      },
    ],
    save: updatePrompt,
  }),

  /** Sends all of it each time, as the screen does on which prompts are built. */
  prompt: workOn<BuiltPrompt, PromptFromCodeInput>({
    make: (name) => {
      // Two new blocks, the first named after the text and the second `new`, so that there is an
      // order to turn round.
      const code = codeOf([], [{ name }, {}])
      return createPromptFromCode({ ...LABELS, name, saveMode: 'dynamic', code })
    },
    read(id) {
      const prompt = getPrompt(id)
      if (!prompt) return null
      // `blockRefs` gives ids, but `wholeOf` has to send the words of the blocks, so they are read
      // along. A block that is used twice is kept once here, while `blockRefs` still lists it
      // twice.
      const ids = prompt.blockRefs!.map((ref) => ref.blockId)
      return { ...prompt, blocks: Object.fromEntries(ids.map((id) => [id, getBlock(id)!])) }
    },
    edits: [
      (prompt, name) => wholeOf({ ...prompt, name }),
      (prompt, description) => wholeOf({ ...prompt, description }),
      (prompt, text) => wholeOf({ ...prompt, tags: [...prompt.tags, text] }),
      (prompt) => wholeOf({ ...prompt, blockRefs: prompt.blockRefs!.toReversed() }),
      (prompt, name) => wholeOf(prompt, [{ name }]),
      changeBlock,
      changeBlock,
    ],
    save: updatePromptFromCode,
  }),

  variable: workOn({
    make: (name) => createVariable({ name, value: name }),
    read: (id) => getVariables().find((variable) => variable.id === id) ?? null,
    edits: [
      naming,
      describing,
      (_variable, value) => ({ value }),
      ({ choices }, text) => ({ choices: [...choices, text] }),
    ],
    save: updateVariable,
  }),

  folder: workOn({
    make: (name) => createFolder({ name, parentId: null }),
    read: (id) => getFolders().find((folder) => folder.id === id) ?? null,
    edits: [naming],
    save: updateFolder,
  }),

  note: workOn({
    // Hangs on the first block, so a block has to exist before a note is made; without one this
    // throws.
    make: (content) => createNote('block', getBlocks()[0]!.id, { content })!,
    read: (id) => getAllNotes('block').find((note) => note.id === id) ?? null,
    edits: [(_note, content) => ({ content }), (_note, author) => ({ author })],
    save: updateNote,
  }),
}

type Skill = Prompt & { files: { path: string; text: string }[] }
type BuiltPrompt = Prompt & { blocks: Record<string, Block> }

function changeBlock(prompt: BuiltPrompt, content: string, random: Random): PromptFromCodeInput {
  // The same one also where others have come into the prompt since.
  const block = random.pick(Object.values(prompt.blocks).slice(0, 2))
  // The block is replaced under its id in a copy, so its place in the order stays and the prompt
  // that was read keeps the old content.
  return wholeOf({ ...prompt, blocks: { ...prompt.blocks, [block.id]: { ...block, content } } })
}

/**
 * Follows `blockRefs`, so turning the refs round is enough to move blocks. Name, description, tags
 * and blocks all go along, changed or not, and `more` comes after the prompt's own blocks.
 */
function wholeOf(prompt: BuiltPrompt, more: object[] = []): PromptFromCodeInput {
  const blocks = prompt.blockRefs!.map(({ blockId: id }) => {
    const { name, type, content, tags } = prompt.blocks[id]!
    return { id, name, type, content, tags }
  })
  const { name, description, tags } = prompt
  return { name, description, tags, saveMode: 'dynamic', code: codeOf(blocks, more) }
}

/**
 * Added blocks carry no id, unlike those from `wholeOf`. Their words win over the defaults: `{
 * name: 'x' }` becomes a Task named x, and `{}` one named `new`.
 */
function codeOf(own: object[], more: object[] = []): string {
  const added = more.map((words) => ({ name: 'new', type: 'Task', content: '', ...words }))
  return JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks: [...own, ...added] })
}
