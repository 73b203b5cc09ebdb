import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ListedBlock, PromptVersion } from '../../../shared/items.ts'
import type { PromptRestoreResult } from '../../../shared/schemas/prompts.ts'
import type { BlockLookup } from '../prompts/useBlocksById.ts'
import { blocksLine, namedBlockIds, restoreNotice, stepsLine } from './promptVersionTexts.ts'

const version = (fields: Partial<PromptVersion>) => fields as PromptVersion
const refs = (...ids: string[]) =>
  ids.map((blockId) => ({ blockId, includeName: true, includeType: true }))
const own = (id: string, name: string) => ({ id, name, type: '', content: '', tags: [] })
const found = (name: string, archived = false) => ({ block: { name } as ListedBlock, archived })

test('a version names its blocks: its own first, then as they are now', () => {
  const built = version({ blockRefs: refs('a', 'b', 'c', 'd'), embeddedBlocks: [own('a', 'Then')] })
  assert.deepEqual(namedBlockIds([built, built]), ['b', 'c', 'd'])
  const lookup: BlockLookup = new Map([
    ['a', found('Now')],
    ['b', found('Old', true)],
    ['c', null],
  ])
  assert.equal(blocksLine(built, lookup), 'Loading…')
  assert.equal(
    blocksLine(built, new Map([...lookup, ['d', found('Task')]])),
    '4 blocks: Then, Old (archived), [Block removed], Task',
  )
  assert.equal(blocksLine(version({}), lookup), 'No blocks.')
})

test('a set may not have recorded its steps', () => {
  const names = new Map([['a', 'Read']])
  assert.equal(stepsLine(version({}), names), 'Steps not recorded in this version.')
  assert.equal(stepsLine(version({ promptIds: [] }), names), 'No steps.')
  assert.equal(stepsLine(version({ promptIds: ['a', 'b'] }), null), 'Loading…')
  assert.equal(
    stepsLine(version({ promptIds: ['a', 'b'] }), names),
    '2 steps: Read, [Prompt removed]',
  )
})

for (const [ids, paths, notice, staticText = 'Sort it.'] of [
  [[], [], ''],
  [[], [], 'Restored. That version was empty, so this prompt is empty too.', ''],
  [
    ['a'],
    [],
    "Restored. 1 block from that version isn't part of this prompt anymore, so it wasn't changed.",
  ],
  [
    ['a', 'b'],
    [],
    "Restored. 2 blocks from that version aren't part of this prompt anymore, so they weren't changed.",
  ],
  [
    ['gone'],
    ['a.md', 'b.md'],
    "Restored. 1 block from that version was deleted; only a library owner can bring it back. 2 files from that version couldn't be brought back: ‘a.md’, ‘b.md’.",
  ],
] as const) {
  test(`after a restore of "${staticText}" without ${[...ids, ...paths].join(', ') || 'losses'}`, () => {
    const result = {
      prompt: { format: 'standard', staticText },
      skippedEmbeddedBlocks: ids.map((id) => ({ id, name: id })),
      skippedFiles: paths.map((path) => ({ id: path, path })),
    } as PromptRestoreResult
    assert.equal(restoreNotice(result, new Set(['gone'])), notice)
  })
}
