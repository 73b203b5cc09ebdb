import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ListedPrompt } from '../../../shared/items.ts'
import { promptsUsingBlock, usedByCountsFor, usersLeft } from './usedBy.ts'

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

test('who loses a block, a step or a document is named once, also from the archive, but not who goes along', () => {
  const composed = { saveMode: 'dynamic', blockRefs: refs('a', 'b') } as const
  const set = (name: string, id: string, ...promptIds: string[]) =>
    prompt(name, { id, format: 'set', promptIds })
  const prompts = [
    prompt('goes', composed),
    prompt('stays', composed),
    set('Launch', '1', 'goes', 'c'),
    set('Launch', '2', 'c'),
    set('Selected', '3', 'goes'),
    set('Other', '4', 'stays'),
    prompt('Returns', { ...composed, documentIds: ['c'] }),
  ]
  const archivedPrompts = [prompt('archived', composed)]
  const gone = { blocks: ['a', 'b'], prompts: ['goes', 'c', '3'] }
  assert.deepEqual(usersLeft(gone, { prompts, archivedPrompts }), {
    usedByPrompts: ['stays', 'archived'],
    usedBySets: ['Launch'],
    usedBySkills: ['Returns'],
  })
})
