/*
 * Checks how prompts of each format are created, changed, copied, archived and deleted, and what
 * each save does to their time and history. The inputs at the top are the starting points, which
 * tests spread and override; two tables turn rows of input and expected outcome into one test
 * each. Tests act through the exported functions and look at the result through them, with SQL
 * where a column isn't shown or a state has to be forced. `openTestLibrary` comes first in each
 * test, either directly or through `createComposed`.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import type { PromptInput, PromptPatch } from '../../../shared/schemas/prompts.ts'
import { getDb } from '../../storage/database.ts'
import { applyLibraryRecord, createLibrary } from '../../storage/libraries.ts'
import { openTestLibrary } from '../../storage/testLibrary.ts'
import { withTransaction } from '../../storage/transactions.ts'
import { createBlock, getBlocks, getBlockVersions } from '../blocks/blocks.ts'
import { createExpectedOutput, getExpectedOutputs } from '../expectedOutputs.ts'
import { createFolder } from '../folders.ts'
import { createNote } from '../notes.ts'
import {
  copyPrompt,
  createPrompt,
  deletePrompt,
  deletePromptCascade,
  getArchivedPrompts,
  getPrompt,
  getPromptFile,
  getPromptFiles,
  getPrompts,
  setPromptArchived,
  updatePrompt,
} from './prompts.ts'
import { getPromptVersions } from './promptVersions.ts'
import { createPromptFromCode } from './saveFromCode.ts'

const letter: PromptInput = {
  name: 'Letter',
  description: 'A letter',
  tags: ['a', 'b'],
  saveMode: 'static',
  staticText: 'Dear {{name}}',
  maxCharCount: 2000,
}
/**
 * The limit of 500 overrides the 2000 of `letter`, since a Skill can have 1024 at most.
 */
const skill: PromptInput = {
  ...letter,
  name: 'Sorting',
  kind: 'skill',
  skill: { name: 'sorting' },
  maxCharCount: 500,
}
/**
 * Has neither steps nor blocks: tests add `promptIds`, or change the format to reuse it as an
 * empty dynamic prompt.
 */
const set: PromptInput = {
  name: 'Steps',
  description: '',
  tags: [],
  saveMode: 'dynamic',
  format: 'set',
}
const document: PromptInput = {
  name: 'Notes',
  description: '',
  tags: [],
  saveMode: 'static',
  format: 'markdown',
}

const refTo = (blockId: string) => ({ blockId, includeName: false, includeType: false })

test('each format stores what it can have', (t) => {
  openTestLibrary(t)
  const { staticText, maxCharCount, kind, promptType } = createPrompt({
    ...document,
    maxCharCount: 50,
  })
  // A document has no character limit, so the 50 is dropped without an error, and a text that
  // wasn't given is stored as an empty one.
  assert.deepEqual([staticText, maxCharCount, kind, promptType], ['', null, 'document', 'Document'])

  const step = createPrompt(letter)
  const steps = createPrompt({ ...set, blockRefs: [], promptIds: [step.id] })
  assert.deepEqual([steps.blockRefs, steps.promptIds], [[], [step.id]])
  // `in` checks that the key itself is missing; a comparison with undefined would also pass for a
  // key that is there without a value.
  assert.equal('staticText' in steps, false)

  assert.deepEqual([step.category, step.promptType], ['User Prompt', 'User Prompt'])
  assert.deepEqual(
    getPrompts().map((prompt) => prompt.name),
    ['Notes', 'Letter', 'Steps'],
  )
})

/**
 * A pattern given to `assert.throws` is matched against the error as a string, which starts with
 * its name. That is why some patterns here can begin with `^` and the name of the error.
 */
const SET_SHAPE = /^PromptSetError: A prompt set is saved as dynamic, with its steps/
// Each row breaks one rule in an otherwise valid input. " skill" shows that blanks and case don't
// hide a kind, and 1025 is the first limit that is too high. The 12,000 backslashes become 24,000
// characters as JSON, where each is escaped, so the length has to be measured on the stored form
// and not on the input.
for (const [what, input, refusal] of [
  ['a dynamic document', { ...document, saveMode: 'dynamic' }, /always saved as static text\.$/],
  [
    'a document with Skill fields',
    { ...document, skill: { name: 'x' } },
    /can't have Skill fields/,
  ],
  ['a static set', { ...set, saveMode: 'static' }, SET_SHAPE],
  ['a set with a list of files', { ...set, files: [] }, SET_SHAPE],
  ['steps of a prompt', { ...letter, promptIds: [] }, /promptIds is only for a prompt set\.$/],
  ['a kind as category', { ...letter, category: ' skill' }, /^CategoryError: Skill is a kind, not/],
  ['a long limit of a Skill', { ...skill, maxCharCount: 1025 }, /can be up to 1024 characters\.$/],
  ['a folder that does not exist', { ...letter, folderId: 'gone' }, /Folder not found/],
  ['a step that does not exist', { ...set, promptIds: ['gone'] }, /no prompt with the id "gone"/],
  [
    'a block by its name',
    { ...set, format: 'standard', blockRefs: [refTo('R/D notes')] },
    /"R\/D notes" is not the id of a block\.$/,
  ],
  [
    'Skill fields that are short only as they were written',
    { ...skill, skill: { name: 'x', extra: { x: '\\'.repeat(12_000) } } },
    /^SkillRuleError: The other fields are too long/,
  ],
  ['an endless description', { ...skill, description: 'x'.repeat(50_001) }, /50001 characters/],
] satisfies [string, PromptInput, RegExp][]) {
  test(`a new prompt is refused: ${what}`, (t) => {
    openTestLibrary(t)
    assert.throws(() => createPrompt(input), refusal)
    // A refusal must come before anything is stored, or undo it: no half-made prompt may remain.
    assert.deepEqual(getPrompts(), [])
  })
}

/**
 * What a save can do to a prompt: nothing that counts as an edit, a new `updatedAt` alone, or that
 * and a version. A version without a new time isn't expected in any row.
 */
const NOTHING = { movesTime: false, makesVersion: false }
const TIME_ONLY = { movesTime: true, makesVersion: false }
const BOTH = { movesTime: true, makesVersion: true }
// A description is part of a version only for a Skill, hence the two different rows for it. Tags
// are compared without regard to order, and a patch that repeats the stored values, or gives an
// empty list of files where there are none, is no change.
for (const [what, input, patch, expected] of [
  ['text', letter, { staticText: 'Hello' }, BOTH],
  ['category', letter, { category: 'Mail' }, BOTH],
  ['a description', letter, { description: 'New' }, TIME_ONLY],
  ['the description of a Skill', skill, { description: 'New' }, BOTH],
  ['a character limit', letter, { maxCharCount: 10 }, TIME_ONLY],
  ['the save mode alone', letter, { saveMode: 'dynamic' }, BOTH],
  ['the order of tags', letter, { tags: ['b', 'a'] }, NOTHING],
  ['rating and favourite', letter, { rating: 5, favorite: true }, NOTHING],
  ['the stored values', letter, letter, NOTHING],
  ['the stored Skill', skill, { ...skill, files: [] }, NOTHING],
  ['a file', skill, { files: [{ path: 'a.md', text: 'A' }] }, BOTH],
] satisfies [string, PromptInput, PromptPatch, object][]) {
  test(`changing a prompt: ${what}`, (t) => {
    openTestLibrary(t)
    t.mock.timers.enable({ apis: ['Date'], now: 1000 })
    const { id, updatedAt } = createPrompt(input)
    // Emptied so that a stamp found after the update can only come from that update.
    getDb().exec('UPDATE prompts SET updated_by = NULL')
    // Without this step both saves would fall on the same millisecond, and `updatedAt` would look
    // unmoved even after a real change.
    t.mock.timers.tick(1000)

    const changed = updatePrompt(id, patch)!
    const { updated_by: stamp } = getDb().prepare('SELECT updated_by FROM prompts').get()!
    const movesTime = changed.updatedAt !== updatedAt
    // Creating the prompt made the first version, so a length of 2 means that the patch added
    // exactly one.
    assert.deepEqual({ movesTime, makesVersion: getPromptVersions(id).length === 2 }, expected)
    assert.equal(stamp !== null, movesTime)
    assert.deepEqual(changed, getPrompt(id))
  })
}

test('a prompt that only changes its save mode keeps its text for the way back', (t) => {
  openTestLibrary(t)
  const { id } = createPrompt(letter)
  updatePrompt(id, { saveMode: 'dynamic' })
  assert.equal(updatePrompt(id, { saveMode: 'static' })?.staticText, letter.staticText)
  // A text that is sent together with the switch to dynamic isn't refused, but the prompt doesn't
  // show it.
  assert.equal(updatePrompt(id, { saveMode: 'dynamic', staticText: 'New' })?.staticText, undefined)
})

test('a text or blocks that a prompt has no place for are refused, not dropped', (t) => {
  openTestLibrary(t)
  const { id: blockId } = createBlock({ type: 'Task', name: 'a', content: 'a' })
  const blockRefs = [{ blockId, includeName: false, includeType: false }]
  const { id } = createPrompt(letter)
  // What counts is the save mode after the patch: blocks alone are refused for a static prompt,
  // but accepted on the next line, where the patch switches to dynamic as well.
  assert.throws(() => updatePrompt(id, { blockRefs }), /saveMode "dynamic"/)
  updatePrompt(id, { saveMode: 'dynamic', blockRefs })
  assert.throws(() => updatePrompt(id, { staticText: 'New' }), /saveMode "static"/)
  // An empty text passes for a dynamic prompt, as there is nothing to lose, and it leaves the
  // blocks alone.
  assert.deepEqual(updatePrompt(id, { staticText: '', name: 'b' })?.blockRefs, blockRefs)
  assert.equal(updatePrompt(id, { staticText: 'New', saveMode: 'static' })?.staticText, 'New')
  assert.throws(() => createPrompt({ ...letter, saveMode: 'dynamic' }), /saveMode "static"/)
})

test('a Skill that becomes a prompt loses its limit, not its Skill fields', (t) => {
  openTestLibrary(t)
  const { id } = createPrompt(skill)
  const prompt = updatePrompt(id, { kind: 'prompt' })!
  // The limit goes from 500 to null, while the Skill fields stay stored for the case that the
  // prompt becomes a Skill again.
  assert.deepEqual([prompt.kind, prompt.maxCharCount, prompt.skill], ['prompt', null, skill.skill])
})

test('other computers hear of a favourite mark alone, which a reader may set too', (t) => {
  const folder = openTestLibrary(t)
  const library = createLibrary({ name: 'Team' })
  const { id } = createPrompt(skill, library.id)
  // The location and the role of reader are set only once the Skill exists, since a reader
  // couldn't have created it.
  getDb().prepare('UPDATE libraries SET location = ? WHERE id = ?').run(folder, library.id)
  applyLibraryRecord(library.id, { ...library, role: 'reader' })

  updatePrompt(id, { favorite: true }, library.id)
  assert.throws(() => updatePrompt(id, { name: 'New' }, library.id), { code: 'LIBRARY_READ_ONLY' })
  // The refused rename must not leave an entry either, so the outbox holds the favourite mark and
  // nothing else.
  const heard = getDb().prepare('SELECT kind FROM sync_outbox').all()
  assert.deepEqual(
    heard.map((row) => row.kind),
    ['favorite'],
  )
})

test('a set keeps a step that was archived, but takes no archived one', (t) => {
  openTestLibrary(t)
  const [first, second] = [createPrompt(letter), createPrompt({ ...letter, name: 'Second' })]
  const { id } = createPrompt({ ...set, promptIds: [first.id] })
  setPromptArchived(first.id, true)

  // The first step is archived by now but was in the set before, so it may stay while another one
  // is added.
  assert.deepEqual(updatePrompt(id, { promptIds: [first.id, second.id] })?.promptSteps, [
    { promptId: first.id },
    { promptId: second.id },
  ])
  // With the list emptied, the archived step is no longer one that the set holds, and adding it
  // counts as new.
  updatePrompt(id, { promptIds: [] })
  assert.throws(() => updatePrompt(id, { promptIds: [first.id] }), /"Letter" is archived/)
})

/** A dynamic prompt with one library block and one of its own, which it uses twice. */
function createComposed(t: TestContext) {
  // Opens the library itself, so a test that calls this doesn't open one.
  openTestLibrary(t)
  const shared = createBlock({ type: 'Role', name: 'Shared', content: 'You write.' })
  const own = { name: 'Own', type: 'Task', content: 'Write a letter.', includeName: true }
  // The entry with only an id refers to the library block; the one with content becomes a block of
  // the prompt's own.
  const code = JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks: [{ id: shared.id }, own] })
  const { name, description, tags } = letter
  const { id } = createPromptFromCode({ name, description, tags, saveMode: 'dynamic', code })
  const [sharedRef, ownRef] = getPrompt(id)!.blockRefs!
  // The result has three references to two blocks: the shared one, then the own one twice.
  return updatePrompt(id, { blockRefs: [sharedRef!, ownRef!, ownRef!] })!
}

test('no prompt takes the block of another one, but what is stored already stays', (t) => {
  const { id, blockRefs = [] } = createComposed(t)
  const { id: own } = createPrompt({ ...letter, saveMode: 'dynamic', blockRefs: [] })
  const refusal = { status: 400, message: /is embedded in another prompt and can't be referenced/ }
  const input = { ...letter, saveMode: 'dynamic', blockRefs } as const
  assert.throws(() => createPrompt(input), refusal)
  assert.throws(() => updatePrompt(own, { blockRefs }), refusal)

  // Written by SQL, since `updatePrompt` has just refused these blocks. The three references and
  // one that isn't the id of any block make four, and reordering them must work: only references
  // that are new to the prompt are checked.
  const stored = [...blockRefs, refTo('50% off')]
  getDb().prepare('UPDATE prompts SET block_ids = ? WHERE id = ?').run(JSON.stringify(stored), own)
  assert.equal(updatePrompt(own, { blockRefs: stored.toReversed() })?.blockRefs?.length, 4)
  // The prompt that owns the block may go on using and reordering it.
  updatePrompt(id, { blockRefs: blockRefs.toReversed() })
})

test('a copy has blocks, files and outputs of its own, and none of the marks', (t) => {
  const source = createComposed(t)
  updatePrompt(source.id, { rating: 5, favorite: true, files: [{ path: 'a.md', text: 'A' }] })
  createExpectedOutput('prompt', source.id, { content: 'Hi', aiTool: 'chat', aiModel: 'm' })
  const folder = createFolder({ name: 'Copies', parentId: null })

  const copy = copyPrompt(source.id, { folderId: folder.id })!
  assert.deepEqual(
    [copy.name, copy.folderId, copy.rating, copy.favorite, copy.skillFileCount],
    ['Letter (copy)', folder.id, null, false, 1],
  )
  const [shared, ...clones] = copy.blockRefs!
  assert.deepEqual(shared, source.blockRefs![0])
  // Counts different ids: the shared block, the source's own block and two clones make 4. A block
  // that is used twice is thus cloned once for each use; one clone for both uses would give 3.
  assert.equal(new Set([...clones, ...source.blockRefs!].map((ref) => ref.blockId)).size, 4)
  const cloned = getBlocks().filter((block) => block.scopedToPromptId === copy.id)
  assert.deepEqual(
    cloned.map(({ id, content, folderId }) => [id, content, folderId]),
    clones.map(({ blockId }) => [blockId, 'Write a letter.', folder.id]),
  )
  // The history isn't copied: the clone and the copy each start with a single version.
  assert.equal(getBlockVersions(clones[0]!.blockId).length, 1)
  assert.equal(getPromptVersions(copy.id).length, 1)
  assert.equal(getExpectedOutputs('prompt', copy.id)[0]?.content, 'Hi')
  const [file] = getPromptFiles(copy.id)!
  assert.equal(getPromptFile(copy.id, file!.id)?.text, 'A')
  // The copied file has an id of its own, which finds nothing under the source prompt.
  assert.equal(getPromptFile(source.id, file!.id), null)
})

// `copies` maps the id of an original to that of its copy. A copy takes over such a replacement
// only if it fits: the team's block is in another library, a set can't replace a prompt as a step,
// and a prompt can't replace a linked document. In these three rows the original stays in use.
test('a copy uses what was copied along, if that is like its original and in its library', (t) => {
  openTestLibrary(t)
  const role = { type: 'Role', name: 'Writer', content: 'You write.' }
  const [block, blockCopy, teamBlock] = [
    createBlock(role),
    createBlock(role),
    createBlock(role, createLibrary({ name: 'Team' }).id),
  ]
  const [step, stepCopy] = [createPrompt(letter), createPrompt(letter)]
  const [notes, notesCopy] = [createPrompt(document), createPrompt(document)]
  const composed = createPrompt({ ...letter, saveMode: 'dynamic', blockRefs: [refTo(block.id)] })
  const steps = createPrompt({ ...set, promptIds: [step.id] })
  const { id: skillId } = createPrompt(skill)
  updatePrompt(skillId, { files: [{ path: 'notes.md', documentId: notes.id }] })

  for (const [source, original, copy, expected] of [
    [composed.id, block, blockCopy, blockCopy],
    [composed.id, block, teamBlock, block],
    [steps.id, step, stepCopy, stepCopy],
    [steps.id, step, steps, step],
    [skillId, notes, notesCopy, notesCopy],
    [skillId, notes, step, notes],
  ] as const) {
    const copies = { [original.id]: copy.id }
    const { id, blockRefs = [], promptIds = [] } = copyPrompt(source, { folderId: null, copies })!
    const links = getPromptFiles(id)!.map((file) => file.linkedPromptId)
    // Each source uses exactly one thing, be it a block, a step or a linked document, so the three
    // lists together must hold just the expected id.
    const used = [...blockRefs.map((ref) => ref.blockId), ...promptIds, ...links]
    assert.deepEqual(used, [expected.id])
  }
})

test('a deleted prompt takes its blocks along at the same instant, an archived one leaves them', (t) => {
  const { id } = createComposed(t)
  setPromptArchived(id, true)
  // Both blocks, the shared one and the prompt's own, are still listed while the prompt is
  // archived.
  assert.deepEqual([getPrompts(), getArchivedPrompts()[0]?.id, getBlocks().length], [[], id, 2])

  deletePrompt(id)
  assert.equal(getPrompt(id), null)
  assert.deepEqual(
    getBlocks().map((block) => block.name),
    ['Shared'],
  )
  // UNION drops equal rows, so a single row means that the prompt and its own block carry the very
  // same time of deletion.
  const times = getDb()
    .prepare(`
      SELECT deleted_at FROM prompts UNION
      SELECT deleted_at FROM blocks WHERE scoped_to_prompt_id IS NOT NULL`)
    .all()
  assert.equal(times.length, 1)
})

test('a prompt that is removed for good leaves nothing behind', (t) => {
  const { id } = createComposed(t)
  updatePrompt(id, { files: [{ path: 'a.md', text: 'A' }] })
  createNote('prompt', id, { content: 'Mine' })
  createExpectedOutput('prompt', id, { content: 'Hi', aiTool: 'chat', aiModel: 'm' })

  // The cascade works on the database it is given and runs here inside a transaction of the
  // caller.
  withTransaction(getDb(), () => deletePromptCascade(getDb(), [id]))
  // The one block and the one block version that are left belong to the shared library block,
  // which the prompt only referred to. Its own block goes, with its history.
  for (const [table, left] of [
    ['prompts', 0],
    ['prompt_versions', 0],
    ['prompt_files', 0],
    ['prompt_file_versions', 0],
    ['notes', 0],
    ['expected_outputs', 0],
    ['blocks', 1],
    ['block_versions', 1],
  ] as const) {
    // The table's name is the message, since a failed count alone wouldn't tell which table still
    // has rows.
    assert.equal(getDb().prepare(`SELECT * FROM ${table}`).all().length, left, table)
  }
})
