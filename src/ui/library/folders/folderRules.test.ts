import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type Folder, PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { blockToEntry, promptToEntry } from '../entries/entries.ts'
import { testBlock, testPrompt } from '../entries/testItems.ts'
import { blocksToTakeAlong, canReparent } from './folderRules.ts'

const folder = (id: string, parentId: string | null) => ({ id, name: id, parentId }) as Folder
const FOLDERS = [folder('work', null), folder('drafts', 'work'), folder('old', 'drafts')]

for (const [what, folderId, targetId, expected] of [
  ['up to the top', 'old', null, true],
  ['up a level', 'old', 'work', true],
  ['to where it is', 'old', 'drafts', false],
  ['to the top, where it is', 'work', null, false],
  ['into itself', 'drafts', 'drafts', false],
  ['below itself', 'work', 'old', false],
  ['a folder that is gone', 'lost', null, false],
] as const) {
  test(`canReparent: ${what}`, () => {
    assert.equal(canReparent(FOLDERS, folderId, targetId), expected)
  })
}

test('a prompt takes its blocks along into a team library, but for those that move anyway', () => {
  const ref = (blockId: string) => ({ blockId, includeName: true, includeType: true })
  const blocks = [
    testBlock('shared'),
    testBlock('moving'),
    testBlock('embedded', { scopedToPromptId: 'prompt' }),
    testBlock('there', { libraryId: 'team' }),
    testBlock('old'),
  ]
  const blockRefs = ['shared', 'moving', 'embedded', 'there', 'gone', 'shared'].map(ref)
  const entries = [
    promptToEntry(testPrompt('prompt', { saveMode: 'dynamic', blockRefs })),
    promptToEntry(testPrompt('text', { saveMode: 'static', blockRefs: [ref('old')] })),
    blockToEntry(blocks[1]!),
  ]
  assert.deepEqual(blocksToTakeAlong(entries, blocks, 'team'), [blocks[0]])
  assert.deepEqual(blocksToTakeAlong(entries, blocks, PERSONAL_LIBRARY_ID), [])
})
