/*
 * Saves blocks-code documents into a prompt that others have changed since its writer read it, and
 * checks whose changes last. `open` makes the prompt and takes a snapshot of it and its blocks;
 * the tests then change the stored rows directly and save against that snapshot. The snapshot is
 * never refreshed, so a later save in the same test is still judged by the state at opening,
 * unless the test lays newer values over it.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import type { PromptFromCodeInput } from '../../../shared/schemas/prompts.ts'
import { openTestLibrary } from '../../storage/testLibrary.ts'
import { createBlock, getBlock, updateBlock } from '../blocks/blocks.ts'
import { getPrompt, updatePrompt } from './prompts.ts'
import { createPromptFromCode, updatePromptFromCode } from './saveFromCode.ts'

const WORDS = { name: 'Task', type: 'Task', content: 'old' }

function input(blocks: object[], rest: Partial<PromptFromCodeInput> = {}): PromptFromCodeInput {
  const code = JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks })
  return { name: 'Letter', description: '', tags: [], saveMode: 'dynamic', code, ...rest }
}

/** A prompt of two blocks of its own, as its writer has read it. */
function open(t: TestContext) {
  openTestLibrary(t)
  const prompt = createPromptFromCode(input([WORDS, WORDS]))
  const ids = prompt.blockRefs!.map((ref) => ref.blockId)
  const blocks = Object.fromEntries(ids.map((id) => [id, getBlock(id)!]))
  const began = { ...prompt, blocks }
  // `overtaken` goes on top of the snapshot: a key such as `blocks.<id>.content` outweighs the
  // value under `blocks`, which is how a writer says that they have seen the newer words.
  const save = (blocks: object[], overtaken = {}, rest = {}) =>
    updatePromptFromCode(prompt.id, { ...input(blocks, rest), began: { ...began, ...overtaken } })
  const texts = () =>
    getPrompt(prompt.id)?.blockRefs?.map(({ blockId }) => getBlock(blockId)?.content)
  return { prompt, first: ids[0]!, second: ids[1]!, save, texts }
}

test('words that others wrote in a prompt’s own blocks stay, unless both have changed them', (t) => {
  const { first, second, save, texts } = open(t)
  updateBlock(first, { content: 'theirs', tags: ['new'] })

  // The first content equals the snapshot, so it is no change and `theirs` stays. The type is a
  // change and goes in, and the tags stay because the document doesn't name them.
  save([
    { id: first, content: 'old', type: 'Role' },
    { id: second, content: 'yours' },
  ])
  assert.deepEqual(texts(), ['theirs', 'yours'])
  assert.partialDeepStrictEqual(getBlock(first), { type: 'Role', tags: ['new'] })

  // Snapshot `old`, stored `theirs` and sent `mine` all differ, so neither side can win silently.
  const mine = [{ id: first, content: 'mine' }, { id: second }]
  const stored = { [`blocks.${first}.content`]: 'theirs' }
  assert.throws(() => save([...mine, WORDS]), {
    code: 'CHANGED_MEANWHILE',
    details: { changed: Object.keys(stored), stored },
  })
  // The refusal comes before any write: neither `mine` nor the added block has arrived.
  assert.deepEqual(texts(), ['theirs', 'yours'])
  // With `theirs` as the starting point, only the writer has changed the content.
  save(mine, stored)
  assert.deepEqual(texts(), ['mine', 'yours'])
})

test('who changes only words leaves the prompt composed as others have left it', (t) => {
  const { prompt, first, second, save, texts } = open(t)
  const [one, two] = prompt.blockRefs!
  const change = [{ id: first, content: 'yours' }, { id: second }]
  updatePrompt(prompt.id, { blockRefs: [two!, one!] })
  // The document lists the blocks in the snapshot's order, so it changes no order, and the swap
  // made by others stays.
  save(change)
  assert.deepEqual(texts(), ['old', 'yours'])

  // Nobody would see them in a block that others have taken out, or in a prompt that is a text.
  const refusal = { code: 'CHANGED_MEANWHILE' }
  updatePrompt(prompt.id, { blockRefs: [two!] })
  assert.throws(() => save([{ id: first, content: 'lost' }, { id: second }]), refusal)
  updatePrompt(prompt.id, { saveMode: 'static', staticText: 'short' })
  assert.throws(() => save([{ id: first, content: 'lost' }, { id: second }]), refusal)
  assert.equal(getBlock(first)?.content, 'yours')

  // Without new words no block has to be shown, so the rename goes through and the prompt stays
  // static.
  save([{ id: first }, { id: second }], {}, { name: 'Mail' })
  assert.partialDeepStrictEqual(getPrompt(prompt.id), { name: 'Mail', staticText: 'short' })
})

test('blocks that others have added or taken out of the prompt stay so', (t) => {
  const { prompt, first, second, save, texts } = open(t)
  const { id: theirs } = createBlock({ ...WORDS, content: 'theirs' })
  const added = { blockId: theirs, includeName: true, includeType: false }
  updatePrompt(prompt.id, { blockRefs: [...prompt.blockRefs!.slice(1), added] })
  save([{ ...WORDS, content: 'yours' }, { id: first }, { id: second }])
  // The new block comes in, the first block stays out although the document lists it, and the
  // block from others stays at the end.
  assert.deepEqual(texts(), ['yours', 'old', 'theirs'])
  assert.deepEqual(getPrompt(prompt.id)?.blockRefs?.at(-1), added)
})
