/*
 * Saves prompts from blocks code in a test library and checks what is left behind: the prompt's
 * text or references, the blocks themselves and the versions of both. The code is built with
 * input(), and several tests take block ids from a first save to name those blocks in a second
 * one. What becomes of an entry depends on its id, on the words it carries and on the prompt that
 * is saved, so the cases vary these three.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { PromptFromCodeInput } from '../../../shared/schemas/prompts.ts'
import { getDb } from '../../storage/database.ts'
import { createLibrary, updateLibrary } from '../../storage/libraries.ts'
import { runAsClient } from '../../storage/requestContext.ts'
import { openTestLibrary } from '../../storage/testLibrary.ts'
import { recordAiRun } from '../aiRuns.ts'
import {
  createBlock,
  deleteBlock,
  getBlock,
  getBlocks,
  getBlockVersions,
} from '../blocks/blocks.ts'
import { createFolder } from '../folders.ts'
import { createPrompt, getPrompt, getPrompts, updatePrompt } from './prompts.ts'
import { getPromptVersions } from './promptVersions.ts'
import { createPromptFromCode, updatePromptFromCode } from './saveFromCode.ts'

function input(blocks: object[], rest: Partial<PromptFromCodeInput> = {}): PromptFromCodeInput {
  const code = JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks })
  return { name: 'Letter', description: '', tags: [], saveMode: 'dynamic', code, ...rest }
}
const task = { name: 'Task', type: 'Task', content: 'Write.' }

test('a new block is embedded in the prompt, or goes to the library when asked', (t) => {
  openTestLibrary(t)
  const folder = createFolder({ name: 'Letters', parentId: null })
  const run = recordAiRun({
    provider: 'local',
    model: 'm',
    target: 'block',
    itemId: null,
    outcome: 'accepted',
    errorMessage: null,
    inputTokens: 1,
    outputTokens: 1,
    reasoningTokens: null,
    tokensEstimated: false,
    durationMs: 1,
  })
  const marker = { runId: run.id, provider: 'local', model: 'm' }
  const shared = { ...task, name: 'Shared', saveToBlocksLibrary: true, includeName: true }
  const blocks = input([task, shared], { folderId: folder.id })
  // The keys are positions of entries in the code. Both entries get a marker, so that the last
  // assertion can show which block version keeps it.
  const markers = new Map([0, 1].map((position) => [position, marker]))
  const prompt = createPromptFromCode(blocks, 'local', null, markers)

  const [own, library] = getBlocks()
  assert.deepEqual(
    [own?.scopedToPromptId, own?.folderId, library?.scopedToPromptId],
    [prompt.id, folder.id, null],
  )
  assert.deepEqual(prompt.blockRefs, [
    { blockId: own!.id, includeName: false, includeType: false },
    { blockId: library!.id, includeName: true, includeType: false },
  ])
  // Only the library block's version carries the marker. The embedded block has none, although
  // position 0 was in the map too.
  const markerOf = (id: string) => getBlockVersions(id)[0]?.aiAssist
  assert.deepEqual([markerOf(own!.id), markerOf(library!.id)], [null, marker])
})

test('a static save stores the text, and the blocks as well', (t) => {
  openTestLibrary(t)
  const stored = createBlock({ type: 'Role', name: 'Writer', content: 'You write.' })
  const reference = { id: stored.id, content: 'Ignored', includeType: true }
  const prompt = createPromptFromCode(input([reference, task], { saveMode: 'static' }))
  // The reference's own content is ignored in favour of the stored words. includeType puts the
  // type above them as a heading, which the second entry doesn't ask for.
  assert.equal(prompt.staticText, '### ROLE ###\nYou write.\nWrite.')
  assert.equal(prompt.blockRefs, undefined)
  assert.equal(getBlock(stored.id)?.content, 'You write.')
  assert.equal(getBlocks().length, 2)
})

// The counts include the version from the first save, so 1 means that the second save added none.
// A promotion alone only moves the prompt's time, while a changed tag is enough for a new version
// of both the block and the prompt.
for (const [what, change, expected] of [
  ['nothing new', {}, { versions: 1, blockVersions: 1, movesTime: false, embedded: true }],
  [
    'new words',
    { content: 'New' },
    { versions: 2, blockVersions: 2, movesTime: true, embedded: true },
  ],
  [
    'a promotion',
    { saveToBlocksLibrary: true },
    { versions: 1, blockVersions: 1, movesTime: true, embedded: false },
  ],
  [
    'a promotion with new words',
    { saveToBlocksLibrary: true, tags: ['new'] },
    { versions: 2, blockVersions: 2, movesTime: true, embedded: false },
  ],
] as const) {
  test(`saving a prompt’s own block again: ${what}`, (t) => {
    openTestLibrary(t)
    // The clock stands still between ticks. With the real one, both saves could fall into the same
    // millisecond and a moved time would look unchanged.
    t.mock.timers.enable({ apis: ['Date'], now: 1000 })
    const { id, blockRefs, updatedAt } = createPromptFromCode(input([task]))
    const blockId = blockRefs![0]!.blockId
    t.mock.timers.tick(1000)

    const saved = updatePromptFromCode(id, input([{ id: blockId, ...change }]))!
    assert.deepEqual(
      {
        versions: getPromptVersions(id).length,
        blockVersions: getBlockVersions(blockId).length,
        movesTime: saved.updatedAt !== updatedAt,
        embedded: getBlock(blockId)?.scopedToPromptId === id,
      },
      expected,
    )
  })
}

test('a save is refused as a whole', (t) => {
  openTestLibrary(t)
  const team = createLibrary({ name: 'Team' })
  const { id: libraryBlock } = createBlock(task)
  const other = createPromptFromCode(input([task])).blockRefs![0]!.blockId
  for (const [entry, libraryId, refusal] of [
    [{ id: 'gone' }, 'local', 'No block found with id "gone".'],
    [{ id: 'gone', name: 'Tone', content: 'Warm' }, 'local', 'No block found with id "gone".'],
    [{ id: 'gone', name: 'Tone' }, 'local', /^The block "Tone" isn't here, .* Take it out/],
    [{ id: libraryBlock }, team.id, `No block found with id "${libraryBlock}".`],
    [
      { id: other },
      'local',
      `Block "${other}" is embedded in another prompt and can't be referenced here.`,
    ],
    [
      { id: libraryBlock, saveToBlocksLibrary: false },
      'local',
      `Block "${libraryBlock}" (Task) is a shared block and can't be embedded.`,
    ],
    [{}, 'local', /^blocks\[1\] is missing a non-empty "name"/],
  ] as const) {
    // The valid task comes first, so a save that wrote entry by entry would leave its block behind
    // when the second entry is refused. That entry has index 1, as the last message says.
    const save = () => createPromptFromCode(input([task, entry], { saveMode: 'static' }), libraryId)
    assert.throws(save, { name: 'BlocksCodeError', message: refusal })
  }
  // Counted in the table itself, so that no filter of getBlocks can hide a leftover row. The two
  // rows are libraryBlock and other.
  assert.equal(getDb().prepare('SELECT * FROM blocks').all().length, 2)
  assert.equal(getPrompts().length, 1)
})

test('code that was written for another prompt or library brings its blocks along', (t) => {
  openTestLibrary(t)
  const team = createLibrary({ name: 'Team' })
  const shared = createBlock({ ...task, name: 'Shared' })
  const other = createPromptFromCode(input([task])).blockRefs![0]!.blockId
  const inFull = (id: string) => ({ id, ...task, tags: ['a'], saveToBlocksLibrary: true })
  const code = input([inFull('unheard-of'), inFull(other), inFull(shared.id)])
  // The third block lives in the personal library, so its id is kept only there. In the team
  // library the same entry becomes a new block embedded in the prompt.
  for (const [libraryId, isShared] of [
    ['local', true],
    [team.id, false],
  ] as const) {
    const made = createPromptFromCode(code, libraryId)
    const changed = createPromptFromCode(input([]), libraryId)
    for (const { id, blockRefs } of [made, updatePromptFromCode(changed.id, code, libraryId)!]) {
      const [first, second, third] = blockRefs!.map((ref) => getBlock(ref.blockId, libraryId))
      // Both entries asked for the blocks library, yet they end up embedded, since neither id can
      // be used in this prompt.
      assert.deepEqual([first?.scopedToPromptId, second?.scopedToPromptId], [id, id])
      assert.deepEqual([first?.content, first?.tags], [task.content, ['a']])
      assert.equal(third?.id === shared.id, isShared)
      assert.equal(third?.scopedToPromptId, isShared ? null : id)
    }
  }
})

test('an AI app gets no text out of a library that is closed to it', (t) => {
  openTestLibrary(t)
  const closed = createLibrary({ name: 'Closed' }).id
  const { id } = createBlock(task, closed)
  updateLibrary(closed, { settings: { aiAppAccess: 'off' } })
  const save = () => createPromptFromCode(input([{ id }], { saveMode: 'static' }))
  // The message is the one for an unknown id, so the client doesn't learn that the block exists.
  assert.throws(() => runAsClient('mcp', save), { message: `No block found with id "${id}".` })
  assert.equal(save().staticText, 'Write.')
})

test('a prompt keeps a block of a library that only another computer has', (t) => {
  openTestLibrary(t)
  const blockRefs = [{ blockId: 'elsewhere', includeName: true, includeType: false }]
  const { id } = createPrompt({ name: 'Letter', description: '', tags: [], saveMode: 'dynamic' })
  getDb().prepare('UPDATE prompts SET block_ids = ?').run(JSON.stringify(blockRefs))

  // The id is accepted because the stored prompt already names it. An id that the prompt doesn't
  // name is refused below.
  const again = input([task, { id: 'elsewhere', includeName: true }])
  assert.deepEqual(updatePromptFromCode(id, again)?.blockRefs?.[1], blockRefs[0])
  const another = () => updatePromptFromCode(id, input([{ id: 'unheard-of' }]))
  assert.throws(another, { message: 'No block found with id "unheard-of".' })
  assert.deepEqual(updatePromptFromCode(id, input([]))?.blockRefs, [])
})

test('new words of an own block that was deleted meanwhile stay in the prompt', (t) => {
  openTestLibrary(t)
  const { id, blockRefs } = createPromptFromCode(input([task, task]))
  const [first, second] = blockRefs!.map(({ blockId }) => ({ id: blockId }))
  deleteBlock(first!.id)
  const edits = [{ ...first, content: 'Write more.' }, second!]
  // What the edit started from: the code as first read and the block's words at that time. A save
  // with began goes through settleCode, one without it doesn't, and both must end the same.
  const began = {
    code: input([first!, second!]).code,
    blocks: { [first!.id]: { content: 'Write.' } },
  }
  for (const save of [input(edits), { ...input(edits), began }]) {
    // The old words of the deleted block are no change, so the reference to it stays and no new
    // block takes its place.
    updatePromptFromCode(id, input([{ ...first, content: task.content }, second!]))
    assert.equal(getPrompt(id)?.blockRefs?.[0]?.blockId, first!.id, 'it says nothing new')
    // The new words get a block of their own at the same place in the prompt. It takes over the
    // name and type, which the entry left out, from the deleted block.
    const [written, other] = updatePromptFromCode(id, save)!.blockRefs!
    const { name, type, content } = getBlock(written!.blockId)!
    assert.deepEqual(
      [{ name, type, content }, other],
      [{ ...task, content: 'Write more.' }, blockRefs![1]],
    )
    // Puts the reference to the deleted block back for the second round.
    updatePrompt(id, { blockRefs: blockRefs! })
  }
})

test('a deleted block keeps its place until somebody takes it out', (t) => {
  openTestLibrary(t)
  const tone = createBlock({ ...task, name: 'Tone' }).id
  const { id, blockRefs } = createPromptFromCode(input([{ id: tone }, task]))
  const names = () => getPrompt(id)?.blockRefs?.map((ref) => ref.blockId)
  deleteBlock(tone)

  // Whoever had read the whole code before sends the words of the block, too.
  for (const entry of [{ id: tone }, { id: tone, ...task, name: 'Tone' }]) {
    updatePromptFromCode(id, input([entry, { id: blockRefs![1]!.blockId }], { name: 'Renamed' }))
    assert.deepEqual(names(), [tone, blockRefs![1]!.blockId])
  }
  const message = /^The block "Tone" was deleted. Take it out, or restore it/
  assert.throws(() => createPromptFromCode(input([{ id: tone }])), { message })
  // A static save needs the words of its blocks for the text, so here even a reference that the
  // prompt already had is refused.
  assert.throws(() => updatePromptFromCode(id, input([{ id: tone }], { saveMode: 'static' })), {
    message,
  })
  updatePromptFromCode(id, input([]))
  assert.deepEqual(names(), [])
})

test('documents and sets have no composition', (t) => {
  openTestLibrary(t)
  const { code, ...rest } = input([])
  const document = createPrompt({ ...rest, format: 'markdown', saveMode: 'static' })
  const set = createPrompt({ ...rest, format: 'set' })
  const update = (id: string) => () => updatePromptFromCode(id, { ...rest, code })
  assert.throws(update(document.id), { message: /^A Markdown document has no composition/ })
  assert.throws(update(set.id), { message: /^A prompt set has no composition/ })
  // An unknown id gives null instead of an error, because the lookup comes before the check of the
  // format.
  assert.equal(update('gone')(), null)
})
