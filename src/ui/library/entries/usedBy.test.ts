import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ListedPrompt } from '../../../shared/items.ts'
import {
  promptsUsingBlock,
  promptsUsingBlocks,
  setsUsingPrompts,
  usedByCountsFor,
} from './usedBy.ts'

const prompt = (name: string, fields: Partial<ListedPrompt>) =>
  ({ id: name, name, ...fields }) as ListedPrompt
const refs = (...ids: string[]) =>
  ids.map((blockId) => ({ blockId, includeName: true, includeType: true }))

test('a dynamic prompt uses a block once, however often it names it', () => {
  const prompts = [
    prompt('twice', { saveMode: 'dynamic', blockRefs: refs('a', 'b', 'a') }),
    prompt('once', { saveMode: 'dynamic', blockRefs: refs('a') }),
    prompt('text of its own', { saveMode: 'static', blockRefs: refs('a') }),
    prompt('empty', { saveMode: 'dynamic' }),
  ]
  assert.deepEqual(promptsUsingBlock('a', prompts), ['twice', 'once'])
  assert.deepEqual(
    [...usedByCountsFor(prompts)],
    [
      ['a', 2],
      ['b', 1],
    ],
  )
})

test('a prompt that goes with its blocks is no reason to warn, and another is named once', () => {
  const composed = { saveMode: 'dynamic', blockRefs: refs('a', 'b') } as const
  const prompts = [prompt('goes', composed), prompt('stays', composed)]
  assert.deepEqual(promptsUsingBlocks(['a', 'b'], prompts, ['goes']), ['stays'])
})

test('a set that is removed with its prompts is no reason to warn', () => {
  const set = (name: string, id: string, ...promptIds: string[]) =>
    prompt(name, { id, format: 'set', promptIds })
  const prompts = [
    set('Launch', '1', 'a', 'b'),
    set('Launch', '2', 'b'),
    set('Selected', '3', 'a'),
    set('Other', '4', 'c'),
  ]
  assert.deepEqual(setsUsingPrompts(['a', 'b', '3'], prompts), ['Launch'])
})
