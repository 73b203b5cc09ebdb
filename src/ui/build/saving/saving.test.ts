/*
 * Checks what is made of a build when it is saved, shown as code or formatted: the blocks code,
 * the fields of the request and the AI runs that go with it. Most tests start from one stored
 * prompt with four blocks: a deleted one, a library block, one from elsewhere and the prompt's
 * own. The shared build `edited` adds a held edit of its own block and a new draft as the fifth
 * card. Changes return new builds, so tests can branch from it.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AcceptedAiRun } from '../../../shared/ai/runs.ts'
import { parseBlocksCode } from '../../../shared/text/blocksCode.ts'
import { testBlock, testPrompt } from '../../library/entries/testItems.ts'
import { type Build, type BuildChange, buildOf, newBuild } from '../composition/build.ts'
import { type CanvasBlocks, withEdits } from '../composition/canvasBlocks.ts'
import * as does from '../composition/changes.ts'
import { aiRunForSave, newLibraryBlockRuns } from './aiRuns.ts'
import { codeToSave, codeToShow, formatCode, savedEntries } from './blocksCode.ts'
import { promptFields, setFields } from './requests.ts'

const PLAIN = { includeName: false, includeType: false }
/**
 * Two spellings of one variable, and a comment with braces inside: only Who should be listed as a
 * variable.
 */
const tone = testBlock('tone', { content: 'Write for {{Who}}, {{who}}.{{! not {{this}} }}' })
const own = testBlock('own', { scopedToPromptId: 'Letter', tags: ['x'] })
/**
 * Both 'deleted' and 'elsewhere' are null here. Only removedNames tells them apart: a name for the
 * deleted one, null for the other.
 */
const lookup = new Map([
  ['tone', { block: tone, archived: false }],
  ['own', { block: own, archived: false }],
  ['deleted', null],
  ['elsewhere', null],
])
const removedNames = new Map([
  ['deleted', 'House style'],
  ['elsewhere', null],
])
const blocks: CanvasBlocks = { lookup, removedNames }
const letter = testPrompt('Letter', {
  saveMode: 'dynamic',
  blockRefs: ['deleted', 'tone', 'elsewhere', 'own'].map((blockId) => ({ blockId, ...PLAIN })),
})
const edit = { name: 'Own', type: 'Task', content: 'New {{words}}', tags: [] }
/**
 * Applies the changes from left to right, each to the build that the one before returned.
 */
const after = (start: Build, ...changes: BuildChange[]) =>
  changes.reduce((build, change) => change(build), start)
/**
 * A Map keeps the order in which keys were added, so the last key is the latest draft.
 */
const draftOf = (build: Build) => [...build.newBlockDrafts.keys()].at(-1)!

/**
 * The last change is a function of the build because the draft's id doesn't exist until the change
 * before it has run.
 */
const edited = after(
  buildOf(letter),
  does.editEmbeddedBlock('own', edit, own),
  does.addEmbeddedBlock('Role', { includeName: true, includeType: false }),
  (build) => does.changeNewBlock(draftOf(build), { name: 'New', content: 'Hi' })(build),
)

test('a save names library blocks and places of deleted ones, and writes out what is the prompt’s own', () => {
  const [deleted, ...others] = JSON.parse(codeToSave(edited, blocks, 'dynamic')).blocks
  assert.deepEqual(deleted, { id: 'deleted', ...PLAIN })
  // A static save drops the place of the deleted block but keeps 'elsewhere', so four of the five
  // cards remain.
  const asText = codeToSave(edited, blocks, 'static')
  assert.deepEqual(JSON.parse(asText).blocks, others)
  // Compared as a string, so the order of the keys and the lack of spaces count too. A library
  // block has no words here, and the draft has no id.
  assert.equal(
    asText,
    '{"brindlewickFormat":"blocks/v1","blocks":[' +
      '{"id":"tone","includeName":false,"includeType":false},' +
      '{"id":"elsewhere","includeName":false,"includeType":false},' +
      '{"id":"own","name":"Own","type":"Task","content":"New {{words}}","tags":[],"includeName":false,"includeType":false},' +
      '{"name":"New","type":"Role","content":"Hi","tags":[],"includeName":true,"includeType":false,"saveToBlocksLibrary":false}]}',
  )
})

test('the Code view shows the words of every block, with the edits that are held', () => {
  // Here the edits are laid over the lookup first; codeToSave above was given the plain blocks and
  // took the edit from the build.
  const shown = { ...blocks, lookup: withEdits(lookup, edited.embeddedEdits) }
  const code = codeToShow(edited, shown)
  assert.ok(code.startsWith('{\n  "brindlewickFormat": "blocks/v1",\n  "blocks": [\n    {\n'))
  // The gap skips 'elsewhere', the third card.
  const [deleted, first, , third, last] = JSON.parse(code).blocks
  assert.deepEqual(deleted, { id: 'deleted', name: 'House style', ...PLAIN })
  // Entries are compared as a list, so that the order of the keys is checked as well.
  assert.deepEqual(Object.entries(first), [
    ['id', 'tone'],
    ['name', 'tone'],
    ['type', 'Role'],
    ['content', tone.content],
    ['tags', []],
    ['saveToBlocksLibrary', true],
    ['includeName', false],
    ['includeType', false],
    ['variables', ['Who']],
  ])
  assert.deepEqual([third.content, third.saveToBlocksLibrary], ['New {{words}}', false])
  assert.equal(Object.keys(last).at(-1), 'variables')
})

test('Format puts a library block’s words back, and keeps those of the prompt’s own', () => {
  const typed = parseBlocksCode(
    JSON.stringify({
      brindlewickFormat: 'blocks/v1',
      blocks: [
        { id: 'tone', content: 'Other', includeType: true },
        { id: 'own', content: 'Other', saveToBlocksLibrary: true },
        { id: 'deleted', name: 'Other' },
        { name: 'New', type: 'Role', content: '' },
      ],
    }),
  )
  assert.ok(typed.ok)
  // Formatting needs just the block or null, so the archived mark is dropped.
  const found = new Map([...lookup].map(([id, entry]) => [id, entry?.block ?? null]))
  // The owner is the id of the prompt being edited. A block whose scopedToPromptId matches it is
  // the prompt's own.
  const format = (owner: string | null) =>
    JSON.parse(formatCode(typed.entries, found, owner)).blocks

  const [library, mine, gone, fresh] = format('Letter')
  // The typed 'Other' gives way to the stored words, while the typed heading choice stays.
  assert.deepEqual([library.content, library.includeType], [tone.content, true])
  // The tags weren't typed, so they come from the stored block; what was typed is kept.
  assert.deepEqual([mine.content, mine.tags, mine.saveToBlocksLibrary], ['Other', ['x'], true])
  // There are no stored words to put back, so the typed name stays.
  assert.deepEqual(gone, { id: 'deleted', name: 'Other', ...PLAIN })
  assert.deepEqual([fresh.tags, fresh.saveToBlocksLibrary, fresh.variables], [[], false, []])
  // With no owner, the same block no longer counts as the prompt's own, and the typed 'Other' and
  // true are not kept.
  assert.deepEqual([format(null)[1].content, format(null)[1].saveToBlocksLibrary], ['', false])
})

const SETTINGS = { categories: ['User Prompt'], hasTags: true }

test('a step sends only the heading choices that are off', () => {
  const build = after(
    newBuild({ kind: 'set' }),
    does.addStep('read', { includeStep: true, includeName: true }),
    does.addStep('reply', { includeStep: false, includeName: true }),
  )
  assert.deepEqual(setFields(build, SETTINGS).promptSteps, [
    { promptId: 'read' },
    { promptId: 'reply', includeStep: false },
  ])
})

test('a name is saved without spaces around it, and a saved item keeps its tags while they are off', () => {
  const build = { ...newBuild(), promptName: ' Letter ', description: ' x ' }
  assert.deepEqual(promptFields(build, 'static', SETTINGS), {
    name: 'Letter',
    description: 'x',
    category: 'User Prompt',
    tags: [],
    kind: 'prompt',
    saveMode: 'static',
    maxCharCount: null,
  })
  // With tags switched off, the stored 'kept' is sent and not the 'typed' of the build, so a save
  // can't wipe tags that nobody sees.
  const saved = after(buildOf({ ...letter, tags: ['kept'] }), does.setTags(['typed']))
  const fields = promptFields(saved, 'dynamic', { ...SETTINGS, hasTags: false })
  assert.deepEqual(fields.tags, ['kept'])
})

const run = (runId: string, target: AcceptedAiRun['target'], itemId: string | null = null) => ({
  runId,
  target,
  itemId,
})

test('a save names the latest rewrite that is still in the prompt', () => {
  const id = draftOf(edited)
  const accepted = after(
    edited,
    does.rememberAiRun('own', run('first', 'embeddedBlock', 'Letter')),
    does.rememberAiRun(id, run('second', 'embeddedBlock')),
  )
  // Both rewritten blocks are still in the prompt, so the one remembered last wins.
  assert.equal(aiRunForSave(accepted), 'second')
  // A library block is saved by its id alone, so its rewrite doesn't count, though it is the
  // latest.
  const unsaved = does.rememberAiRun('tone', run('not in the save', 'embeddedBlock'))
  assert.equal(aiRunForSave(after(accepted, unsaved)), 'second')
  // When the draft's card is gone, the choice falls back to the rewrite before it.
  assert.equal(aiRunForSave(after(accepted, does.removeEntry(id))), 'first')
  // The draft will become a library block, so a run made for an embedded block no longer fits it.
  const inLibrary = after(accepted, does.changeNewBlock(id, { saveToLibrary: true }))
  assert.equal(aiRunForSave(inLibrary), 'first')
  // A second rewrite of the same block counts from when it was made, not from the first one's
  // turn.
  const again = after(accepted, does.rememberAiRun('own', run('third', 'embeddedBlock', 'Letter')))
  assert.equal(aiRunForSave(again), 'third')
  // The run belongs to another prompt, so there is none to name.
  const other = after(edited, does.rememberAiRun(id, run('x', 'embeddedBlock', 'Other prompt')))
  assert.equal(aiRunForSave(other), undefined)
})

test('the rewrite of a new library block is named by its place in the saved code', () => {
  const id = draftOf(edited)
  const accepted = after(
    edited,
    does.changeNewBlock(id, { saveToLibrary: true }),
    does.rememberAiRun(id, run('new', 'block')),
  )
  // Of five cards, the first is of a deleted block.
  assert.deepEqual(newLibraryBlockRuns(accepted, savedEntries(accepted, blocks, 'static')), [
    { index: 3, runId: 'new' },
  ])
  const embedded = after(accepted, does.changeNewBlock(id, { saveToLibrary: false }))
  // The draft is now the prompt's own, and its run was for a library block.
  assert.deepEqual(newLibraryBlockRuns(embedded, savedEntries(embedded, blocks, 'dynamic')), [])
})
