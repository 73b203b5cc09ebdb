import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { isDeepStrictEqual } from 'node:util'
import { createBlock, getBlockVersions } from '../../../library/blocks/blocks.ts'
import {
  createPrompt,
  getPrompt,
  getPrompts,
  updatePrompt,
} from '../../../library/prompts/prompts.ts'
import {
  createVariable,
  getVariables,
  updateVariable,
} from '../../../library/variables/variables.ts'
import { byDan, type Line, openTestPc, orders, take, write } from '../testPcs.ts'

const at = (second: number) => `2020-01-01T00:00:0${second}.000Z`
const labels = { description: '', tags: [] }

/** Ana has one of each thing of which older versions know only a part. */
async function found(t: TestContext): Promise<Line[]> {
  await openTestPc(t)
  const text = { ...labels, saveMode: 'static', staticText: 'x' } as const
  const skill = { name: 'sorting', license: 'MIT' }
  createPrompt({ ...text, name: 'a', kind: 'skill', skill, category: 'Own' }, 'team')
  const { id } = createPrompt({ ...text, name: 'c' }, 'team')
  const set = { saveMode: 'dynamic', format: 'set' } as const
  createPrompt({ ...labels, ...set, name: 'b', promptIds: [id] }, 'team')
  const list = { choices: ['1', '2'], choiceLabels: ['one', 'two'] }
  createVariable({ name: 'c', value: '', runtime: true, hasChoices: true, ...list }, 'team')
  return write('team', at(1))
}

/** Dan's version knows neither formats, Skills and categories nor labels. */
function editedByDan({ payload, ...line }: Line): Line {
  const change = JSON.parse(payload)
  for (const column of ['skill', 'prompt_ids', 'category', 'format', 'choice_labels']) {
    delete change.row[column]
  }
  return byDan({ ...line, payload: JSON.stringify(change) }, at(2), { description: 'edited' })
}

function present(): unknown[][] {
  const prompts = getPrompts('team').map(
    ({ name, description, format, category, skill, promptIds }) => [
      ...[name, description, format, category, skill?.license, promptIds?.length],
    ],
  )
  const variables = getVariables('team').map(({ value, description, choices, choiceLabels }) => [
    ...[value, description, choices, choiceLabels],
  ])
  return [...prompts.sort(), ...variables]
}

test('what an older version leaves out stays, whichever change comes first', async (t) => {
  const lines = await found(t)
  take('team', lines.map(editedByDan))
  const expected = present()
  assert.deepEqual(expected, [
    ['a', 'edited', 'standard', 'Own', 'MIT', undefined],
    ['b', 'edited', 'set', '', undefined, 1],
    ['c', 'edited', 'standard', 'User Prompt', undefined, undefined],
    ['', 'edited', ['1', '2'], ['one', 'two']],
  ])
  await openTestPc(t)
  take('team', lines.map(editedByDan))
  take('team', lines)
  assert.deepEqual(present(), expected)
})

test('the last that a newer version says of a column counts, in any order', async (t) => {
  await openTestPc(t)
  const text = { ...labels, saveMode: 'static', staticText: 'x' } as const
  const skill = { name: 's', license: '1' }
  const { id } = createPrompt({ ...text, name: 's', kind: 'skill', skill }, 'team')
  const first = write('team', at(1))
  updatePrompt(id, { skill: { ...skill, license: '2' } }, 'team')
  const second = write('team', at(2))
  updatePrompt(id, { skill: { ...skill, license: '4' } }, 'team')
  const fourth = write('team', at(4))
  const third = first.map((line) => ({ ...editedByDan(line), ts: at(3) }))
  for (const lines of [
    [first, second, third],
    [first, second, third, fourth],
  ]) {
    for (const [number, order] of orders(lines.flat()).entries()) {
      const copy = `${lines.length}-${number}`
      take(
        'team',
        order.map((line) => ({ ...line, payload: line.payload.replaceAll(id, copy) })),
      )
      const license = getPrompt(copy, 'team')?.skill?.license
      assert.equal(license, lines.length === 3 ? '2' : '4', order.map(({ ts }) => ts).join())
    }
  }
})

test('an edit of what has come only in part empties nothing', async (t) => {
  const lines = await found(t)
  await openTestPc(t)
  take('team', lines.map(editedByDan))
  for (const { id } of getPrompts('team')) updatePrompt(id, { name: 'mine' }, 'team')
  for (const { id } of getVariables('team')) updateVariable(id, { value: 'mine' }, 'team')
  const mine = write('team', at(3))
  take('team', lines)
  const expected = present()
  for (const kept of ['MIT', 1, ['one', 'two']]) {
    assert.ok(
      expected.flat().some((value) => isDeepStrictEqual(value, kept)),
      String(kept),
    )
  }
  await openTestPc(t)
  take('team', [...lines, ...mine])
  assert.deepEqual(present(), expected)
})

test('what is filled in here isn’t replaced by the original that comes late', async (t) => {
  const lines = await found(t)
  await openTestPc(t)
  take('team', lines.map(editedByDan))
  const { id } = getPrompts('team').find(({ name }) => name === 'a')!
  updatePrompt(id, { skill: { name: 'mine' } }, 'team')
  take('team', lines)
  assert.deepEqual(getPrompt(id, 'team')?.skill, { name: 'mine' })
})

test('a document stays one, whatever an older version saves it as', async (t) => {
  await openTestPc(t)
  const document = { ...labels, name: 'd', saveMode: 'static', format: 'markdown' } as const
  const { id } = createPrompt({ ...document, staticText: 'text' }, 'team')
  const [line] = write('team', at(1))
  const change = JSON.parse(line.payload)
  Object.assign(change.row, { save_mode: 'dynamic', static_text: null, block_ids: '[]' })
  const asBlocks = editedByDan({ ...line, payload: JSON.stringify(change) })
  for (const order of [
    [line, asBlocks],
    [asBlocks, line],
  ]) {
    await openTestPc(t)
    take('team', order)
    const { format, staticText } = getPrompt(id, 'team')!
    assert.deepEqual([format, staticText], ['markdown', 'text'])
  }
})

test('a version made from a change without history goes when the real one comes', async (t) => {
  await openTestPc(t)
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'one' })
  const [block, version] = write('local', at(1))
  const { history: _, ...change } = JSON.parse(block.payload)
  const old = { ...JSON.parse(version.payload) }
  old.row.created_at = at(0)
  await openTestPc(t)
  take('local', [{ ...block, payload: JSON.stringify(change) }])
  assert.equal(getBlockVersions(id).length, 1)
  take('local', [{ ...version, payload: JSON.stringify(old) }])
  assert.deepEqual(
    getBlockVersions(id).map((kept) => kept.id),
    [old.id],
  )
})
