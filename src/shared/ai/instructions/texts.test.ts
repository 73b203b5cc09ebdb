/*
 * Checks the form of the built-in AI instruction texts, cloud and local, so that an edit can't
 * quietly break a slot, an example or the sample code. A loop registers the same test for both
 * sets, driven by the `sets` table, which holds what differs between them: the version, the texts,
 * the slots and the ids that carry an example. The tests after it compare texts with each other or
 * run them through the blocks code parser.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseBlocksCode } from '../../text/blocksCode.ts'
import { AI_INSTRUCTION_DEFAULTS, AI_INSTRUCTIONS_DEFAULT_VERSION } from './cloudDefaults.ts'
import { AI_INSTRUCTION_IDS } from './ids.ts'
import { AI_INSTRUCTIONS_LOCAL_DEFAULT_VERSION } from './localTexts.ts'
import { AI_INSTRUCTION_TEXT_LIMIT } from './ranges.ts'
import { AI_INSTRUCTION_LOCAL_DEFAULTS, aiInstructionDefaultFor } from './shippedSets.ts'

const BLOCK_TYPE_IDS = [
  'block.Role',
  'block.Task',
  'block.Context',
  'block.Format',
  'block.Constraints',
]

/**
 * The slots in the order in which they stand in each text, repeats included. A text whose id isn't
 * listed must have none.
 */
const SLOTS: Record<string, string[]> = {
  'block.custom': ['[type name]'],
  chatSummary: ['[word limit]'],
  'userTurn.gradeSingleBlock': ['[type]'],
  'userTurn.gradeBlock': ['[type]', '[name]'],
}

const sets = [
  {
    name: 'cloud',
    version: AI_INSTRUCTIONS_DEFAULT_VERSION,
    defaults: AI_INSTRUCTION_DEFAULTS,
    slots: SLOTS,
    withExample: BLOCK_TYPE_IDS,
  },
  {
    name: 'local',
    version: AI_INSTRUCTIONS_LOCAL_DEFAULT_VERSION,
    defaults: AI_INSTRUCTION_LOCAL_DEFAULTS,
    slots: { ...SLOTS, 'userTurn.grade': ['[block list]'] } as typeof SLOTS,
    withExample: [
      ...BLOCK_TYPE_IDS,
      'block.custom',
      'staticPrompt',
      'markdownDoc',
      'grade',
      'privacy',
    ],
  },
]

for (const { name, version, defaults, slots, withExample } of sets) {
  test(`every ${name} text has its slots, and its example whole at its end`, () => {
    assert.deepEqual(
      defaults.map((builtIn) => builtIn.id),
      AI_INSTRUCTION_IDS,
    )
    for (const { id, since, text } of defaults) {
      // With the local set at version 10, a text marked `since: 11` fails until the version is
      // raised too.
      assert.ok(since >= 1 && since <= version, `${id}: since ${since}`)
      assert.ok(text.length <= AI_INSTRUCTION_TEXT_LIMIT, `${id}: too long`)
      assert.equal(text, text.trim(), `${id}: ends`)
      // The m flag applies this to each line: no double space, no space at either end, and no more
      // than one blank line in a row.
      assert.doesNotMatch(text, / {2}|^ | $|\n{3}/m, `${id}: stray white space`)

      const found = text.match(/\[(type name|type|name|block list|word limit)\]/g) ?? []
      assert.deepEqual(found, slots[id] ?? [], `${id}: slots`)

      // Without a tag line `example` stays undefined, one tag line fills it, and a second puts
      // text in `more`.
      const [, example, ...more] = text.split(/^<example>$/m)
      assert.equal(example !== undefined, withExample.includes(id), `${id}: example`)
      assert.deepEqual(more, [], `${id}: one example`)
      if (example !== undefined) assert.match(example, /^[^<>]+<\/example>$/, `${id}: end`)
      // Also counts tags in the middle of a line, which the split above doesn't see.
      assert.equal(text.match(/<\/?example>/g)?.length ?? 0, example === undefined ? 0 : 2, id)
    }
  })
}

test('the labels of the examples stand nowhere else in the local texts', () => {
  for (const { id, text } of AI_INSTRUCTION_LOCAL_DEFAULTS) {
    const rules = text.split('<example>')[0] ?? ''
    const labels = rules.match(/\b(Draft|Rewrite|Prompt|Grade|Text|Check):/g) ?? []
    assert.deepEqual(labels, id === 'base' ? ['Draft:', 'Rewrite:'] : [], id)
  }
})

test('the example of a local grade shows the prompt as a request does', () => {
  const { text } = aiInstructionDefaultFor('grade', 'local')
  const label = aiInstructionDefaultFor('userTurn.gradeBlock', 'local').text
  const blocks = [...text.matchAll(/\b(Role|Context|Task|Format) "([^"]+)"/g)]
  // Without this count, a pattern that matches nothing would skip the loop and pass.
  assert.equal(blocks.length, 4)
  for (const [, type = '', name = ''] of blocks) {
    assert.ok(text.includes(`\n${label.replace('[type]', type).replace('[name]', name)}\n`), name)
  }
})

test('the blocks code that the chat skill shows can be saved', () => {
  for (const scope of ['default', 'local'] as const) {
    const { text } = aiInstructionDefaultFor('chatSkill.buildPrompt', scope)
    const sample = text.split('\n').find((line) => line.startsWith('{')) ?? ''
    const parsed = parseBlocksCode(sample)
    assert.ok(parsed.ok, scope)
    assert.partialDeepStrictEqual(parsed.entries, [
      { kind: 'new', type: 'Constraints', saveToLibrary: true },
    ])
  }
})
