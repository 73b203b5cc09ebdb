import assert from 'node:assert/strict'
import { test } from 'node:test'
import { leaveOvertaken, replaceOvertaken, wantedOf } from './overtaken.ts'
import { settleSave } from './settleSave.ts'

const code = (...blocks: object[]) => JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks })

for (const [what, began, stored, sent] of [
  ['a text', { content: 'a' }, { content: 'b' }, { content: 'c' }],
  [
    'a text for blocks',
    { saveMode: 'static', staticText: 'a' },
    { saveMode: 'dynamic', blockRefs: [{ blockId: 'x' }] },
    { saveMode: 'static', staticText: 'c' },
  ],
  [
    'a field of a Skill with dots in its name',
    { skill: { name: 's', metadata: { 'a.b': '1' } } },
    { skill: { name: 's', metadata: { 'a.b': '2' } } },
    { skill: { name: 's', metadata: { 'a.b': '3' } } },
  ],
  [
    'a file that was rewritten and removed',
    { files: [{ path: 'a.md', text: '1' }] },
    { files: [{ path: 'a.md', text: '2' }] },
    { files: [] },
  ],
  [
    'the value of a variable',
    { value: 'a', runtime: false },
    { value: 'b', runtime: true },
    { value: 'c', runtime: false },
  ],
] as const) {
  test(`${what}: who has read the other one can replace it, or leave it`, () => {
    const save = { ...sent, began }
    const { overtaken } = settleSave(save, stored)
    assert.notDeepEqual(overtaken, {})
    const apply = (save: object) => {
      const settled = settleSave(save, stored)
      assert.deepEqual(settled.overtaken, {})
      return { ...stored, ...settled.patch }
    }
    assert.partialDeepStrictEqual(apply(replaceOvertaken(save, overtaken)), sent)
    assert.deepEqual(apply(leaveOvertaken(save, overtaken)), stored)
  })
}

test('of blocks written as code, a refusal names words and headings', () => {
  const save = { code: code({ id: 'x', content: 'Hi', includeName: true }) }
  assert.equal(wantedOf(save, 'blocks.x.content'), 'Hi')
  assert.partialDeepStrictEqual(wantedOf(save, 'blockRefs.x'), { includeName: true })
  // Blocks that others have taken out, or replaced by a text, are left with all that they held.
  const left = leaveOvertaken({ name: 'a', ...save }, { saveMode: 'static' })
  assert.deepEqual([left.name, left.code], ['a', undefined])
})
