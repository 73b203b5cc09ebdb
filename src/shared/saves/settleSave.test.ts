/*
 * Checks how `settleSave` merges three versions of an item: what the writer began from, what is
 * stored now and what is sent. Each row of a table becomes one test, which compares both the patch
 * and the overtaken values. It then sends the same save once more with the overtaken values put
 * into `began`, and that must be refused nothing. Three separate tests cover what the table
 * doesn't: the patch of such a second save, odd claims in `began`, and a save without `began`.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { settleSave } from './settleSave.ts'

/**
 * These three fields are one group in `TOGETHER`, so a change by others to one of them can hold up
 * a change by the writer to another.
 */
const written = { saveMode: 'static', staticText: 'old', blockRefs: null }
/**
 * Differs from `written` in all three fields. A new `staticText` that began from `written` is
 * therefore answered with all of `built`, also the two fields that the writer didn't send.
 */
const built = { saveMode: 'dynamic', staticText: null, blockRefs: [{ blockId: 'a' }] }
/**
 * `value`, `runtime` and `choices` are in one group of `TOGETHER`, but `name` isn't. So new
 * choices by others hold up a new value, while a new name goes through.
 */
const variable = { name: 'city', value: 'Rome', runtime: false, choices: [] }
const step = (promptId: string, includeName = true) => ({ promptId, includeName })
/**
 * The `id` key is left out when there is none. The strict `deepEqual` tells a missing key from one
 * that is undefined, so `id: undefined` would fail the comparison.
 */
const file = (path: string, text: string, id?: string) => ({ path, text, ...(id && { id }) })

type Fields = Record<string, unknown>
/**
 * A row without its last entry expects that nothing is overtaken. Take the tags added by both:
 * from `a`, others made `a, b` and the writer `a, c`. The writer did nothing about `b`, so the
 * stored one stays; others did nothing about `c`, so it goes in: `a, b, c`. Where a field by
 * itself is overtaken, the patch holds the stored value; where a group is, the patch keeps what
 * was sent.
 */
const CASES: [
  what: string,
  began: Fields,
  stored: Fields,
  sent: Fields,
  patch: Fields,
  overtaken?: Fields,
][] = [
  [
    'others changed another field',
    { name: 'a', content: 'x' },
    { name: 'b', content: 'x' },
    { content: 'y' },
    { content: 'y' },
  ],
  ['a field that is sent as it began', { name: 'a' }, { name: 'b' }, { name: 'a' }, {}],
  ['both changed it', { name: 'a' }, { name: 'b' }, { name: 'c' }, { name: 'b' }, { name: 'b' }],
  ['both changed it to the same', { name: 'a' }, { name: 'b' }, { name: 'b' }, { name: 'b' }],
  [
    'the writer says nothing of this field',
    { name: 'a' },
    { content: 'x' },
    { content: 'y' },
    { content: 'y' },
  ],
  [
    'the kind stays, whatever the older name of the category would say of it',
    { kind: 'skill', promptType: 'Skill' },
    { kind: 'skill', promptType: 'Skill' },
    { kind: 'skill', promptType: 'User Prompt' },
    { kind: 'skill', promptType: 'User Prompt' },
  ],
  ['null is what isn’t there', { rating: null }, {}, { rating: 4 }, { rating: 4 }],

  [
    'the first name of a Skill that was made of a prompt',
    { skill: { name: '' } },
    {},
    { skill: { name: 's' } },
    { skill: { name: 's' } },
  ],

  [
    'tags added by both',
    { tags: ['a'] },
    { tags: ['a', 'b'] },
    { tags: ['a', 'c'] },
    { tags: ['a', 'b', 'c'] },
  ],
  [
    'tags taken off by both',
    { tags: ['a', 'b', 'c'] },
    { tags: ['b', 'c'] },
    { tags: ['a', 'b'] },
    { tags: ['b'] },
  ],
  [
    'a tag moved to the front',
    { tags: ['a', 'b', 'c'] },
    { tags: ['a', 'b', 'c', 'd'] },
    { tags: ['c', 'a', 'b'] },
    { tags: ['c', 'a', 'b', 'd'] },
  ],
  [
    'steps: one moved, another’s heading changed',
    { promptSteps: [step('a'), step('b')] },
    { promptSteps: [step('a', false), step('b')] },
    { promptSteps: [step('b'), step('a'), step('b')] },
    { promptSteps: [step('b'), step('a', false), step('b')] },
  ],
  [
    'files: one added by each, one edited by each',
    { files: [file('a', '1'), file('b', '1')] },
    { files: [file('a', '2', 'A'), file('b', '1', 'B'), file('c', '1', 'C')] },
    { files: [file('a', '1', 'A'), file('b', '2', 'B'), file('d', '1')] },
    { files: [file('a', '2', 'A'), file('b', '2', 'B'), file('c', '1', 'C'), file('d', '1')] },
  ],
  [
    'a file edited by both, beside one that was added',
    { files: [file('a', '1')] },
    { files: [file('a', '2'), file('b', '1')] },
    { files: [file('a', '3')] },
    { files: [file('a', '2'), file('b', '1')] },
    { 'files.a': '2' },
  ],

  [
    'fields of a Skill',
    { skill: { name: 's', license: 'MIT', metadata: { a: '1' } } },
    { skill: { name: 's', license: 'Apache', metadata: { a: '1', b: '1' } } },
    { skill: { name: 't', license: 'MIT', metadata: { a: '2' } } },
    { skill: { name: 't', license: 'Apache', metadata: { a: '2', b: '1' } } },
  ],
  [
    'one field of a Skill changed by both',
    { skill: { name: 's' } },
    { skill: { name: 't', license: 'MIT' } },
    { skill: { name: 'u' } },
    { skill: { name: 't', license: 'MIT' } },
    { 'skill.name': 't' },
  ],
  [
    'no Skill for one, changed by the other',
    { skill: { name: 's' } },
    { skill: { name: 't' } },
    { skill: null },
    { skill: { name: 't' } },
    { skill: { name: 't' } },
  ],

  [
    'a text for a prompt that others have made of blocks',
    written,
    built,
    { staticText: 'new' },
    { staticText: 'new' },
    built,
  ],
  ['the same text for it', written, built, { staticText: 'old' }, {}],
  [
    'blocks for it, when others have written in it',
    written,
    { ...written, staticText: 'theirs' },
    { saveMode: 'dynamic', blockRefs: [] },
    { saveMode: 'dynamic', blockRefs: [] },
    { staticText: 'theirs' },
  ],
  [
    'blocks that both have added',
    built,
    { ...built, blockRefs: [{ blockId: 'a', includeName: false }, { blockId: 'b' }] },
    { saveMode: 'dynamic', blockRefs: [{ blockId: 'c' }, { blockId: 'a' }] },
    { blockRefs: [{ blockId: 'c' }, { blockId: 'a' }, { blockId: 'b' }] },
  ],
  [
    'a value whose choices others have changed',
    variable,
    { ...variable, choices: ['Oslo'] },
    { value: 'Bonn' },
    { value: 'Bonn' },
    { choices: ['Oslo'] },
  ],
  [
    'the name of such a variable',
    variable,
    { ...variable, choices: ['Oslo'] },
    { name: 'town' },
    { name: 'town' },
  ],
]

for (const [what, began, stored, sent, patch, overtaken = {}] of CASES) {
  test(`settleSave: ${what}`, () => {
    // `began` travels beside the fields, and `settleSave` takes it out, so it must not turn up in
    // the patch.
    assert.deepEqual(settleSave({ ...sent, began }, stored), { patch, overtaken })
    // Who has read what is there now, and sends the same again, replaces it, and only it.
    const again = settleSave({ ...sent, began: { ...began, ...overtaken } }, stored)
    // The patch isn't compared, as it may rightly differ from the first. When `a` became `b` in
    // the store and `c` is sent, the first patch holds `b`; the second began from `b` and holds
    // `c`.
    assert.deepEqual(again.overtaken, {})
  })
}

test('settleSave: who sends the same again replaces only what both have changed', () => {
  // A key with a path overrides that part of the whole field: `skill` says the name was `s`, but
  // `skill.name` says `t`, which is what counts for the name.
  const began = { skill: { name: 's' }, 'skill.name': 't', files: [file('a', '1')], 'files.a': '2' }
  const stored = { skill: { name: 't', license: 'MIT' }, files: [file('a', '2'), file('b', '1')] }
  const sent = { skill: { name: 'u' }, files: [file('a', '3')] }
  // The name and the text of file `a` now equal what is stored, so the writer's `u` and `3` win.
  // The license and file `b` came from others alone and have to survive.
  assert.deepEqual(settleSave({ ...sent, began }, stored).patch, {
    skill: { name: 'u', license: 'MIT' },
    files: [file('a', '3'), file('b', '1')],
  })
})

test('settleSave: whatever a writer claims to have begun from, nothing fails or takes long', () => {
  const many = Array.from({ length: 100_000 }, () => 'a')
  // The sent list differs from each of these and from the stored one, so no shortcut for equal
  // values applies. The whole field has to be refused under `tags`, not under the path of a single
  // tag.
  for (const tags of [5, null, [{ toString: 1 }], [[[]]], many]) {
    const sent = { tags: [...many, 'b'], began: { tags } }
    assert.deepEqual(Object.keys(settleSave(sent, { tags: ['c'] }).overtaken), ['tags'])
  }
})

test('settleSave: who doesn’t say what they began from replaces what is there', () => {
  const sent = { name: 'c', tags: ['c'] }
  // Without `began` there is nothing to compare with, so the stored values are ignored and all
  // that was sent is the patch.
  assert.deepEqual(settleSave(sent, { name: 'b', tags: ['b'] }), { patch: sent, overtaken: {} })
})
